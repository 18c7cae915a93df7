#include "kxQtGUI/kxEnvelope.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/os/desktop.h"

namespace {

// The way from a segment's start to its end; 0.5 is straight, above it starts slowly, below it fast.
double shapeCurve(double a, double shape) {
    const double bend = std::abs(2 * shape - 1);
    const double curve = shape > 0.5 ? std::pow(a, 4) : 1 - std::pow(1 - a, 4);
    return bend * curve + (1 - bend) * a;
}

// A hand that has gone past an end comes back to it first.
double hold(double value, double& beyond) {
    const double wanted = value + beyond, held = std::clamp(wanted, 0.0, 1.0);
    beyond = wanted - held;
    return held;
}

}  // namespace

kxEnvelope::kxEnvelope(QWidget* parent) : kxLineUser(parent) {
    levelDefaults.fill(0.5);
    timeDefaults.fill(0.5);
    shapeDefaults.fill(0.5);
    automationStates_.fill(-1);
    setMouseTracking(true);
    shiftTimer_.setInterval(100);
    connect(&shiftTimer_, &QTimer::timeout, this, [this] {
        if (morphDisplay() != drawnMorph_) requestRedraw();
    });
}

void kxEnvelope::setSegments(int cnt) {
    const std::size_t count = std::clamp(cnt, 0, 1000);
    base_.segments.resize(count, {0, 1, 0.5});
    morph_.segments.resize(count, {0, 0, 0.5});
    requestRedraw();
}

void kxEnvelope::setSustainSeg(int cnt) {
    if (sustainSeg_ != 0) change(sustainSeg_, std::max(cnt, 0));
}

void kxEnvelope::set(Envelope& envelope, int seg, double Segment::*member, double value) {
    if (!has(seg) || envelope.segments[seg].*member == value) return;
    envelope.segments[seg].*member = value;
    if (&envelope == &base_ || showMorph_) requestRedraw();
}

void kxEnvelope::setMorphStartLevel(double level) {
    if (showMorph_)
        change(morph_.start, level);
    else
        morph_.start = level;
}

void kxEnvelope::setAutomationState(int seg, int state) {
    if (seg >= -1 && seg + 1 < tableSize) change(automationStates_[seg + 1], state);
}

double kxEnvelope::segmentLevel(int seg, bool morph) const {
    const double level = seg < 0 ? base_.start : base_.segments[seg].level;
    const double offset = seg < 0 ? morph_.start : morph_.segments[seg].level;
    return std::clamp(level + (morph ? offset : 0), 0.0, 1.0);
}

double kxEnvelope::segmentTime(int seg, bool morph) const {
    return std::clamp(base_.segments[seg].time + (morph ? morph_.segments[seg].time : 0), 0.0, 1.0);
}

double kxEnvelope::segmentShape(int seg, bool morph) const {
    return std::clamp(base_.segments[seg].shape + (morph ? morph_.segments[seg].shape : 0), 0.0, 1.0);
}

double kxEnvelope::levelHeight() const {
    return std::max(height() - layer(1).bumpShrink.height() - layer(1).pixmapOffset.y(), 0);
}

double kxEnvelope::levelToY(double level) const {
    return height() - 1 - layer(1).bumpShrink.height() - levelHeight() * level;
}

double kxEnvelope::timeToX(int seg, double time, bool morph) const {
    const int left = layer(1).pixmapOffset.x(), count = segments();
    if (count == 0) return left;
    const int room = width() - layer(1).bumpShrink.width() - left;
    const bool sustains = sustainSeg_ < count;
    const int sustainWidth = sustains ? static_cast<int>(room * sustainSize_) : 0;
    const int slot = sustains ? (room - sustainWidth) / std::max(count - 1, 1) : room / count;
    const bool after = sustains && seg >= sustainSeg_;  // counted from the sustain segment's end
    double x = after ? left + sustainSeg_ * slot + sustainWidth : left;
    for (int i = after ? sustainSeg_ + 1 : 0; i < seg; ++i)
        x += segmentTime(i, morph) * (slot - minSegmentDist_) + minSegmentDist_;
    return seg == sustainSeg_ ? x : x + time * (slot - minSegmentDist_);
}

std::vector<QPointF> kxEnvelope::handlePoints(bool morph) const {
    std::vector<QPointF> points{{timeToX(0, 0, morph), levelToY(segmentLevel(-1, morph))}};
    for (int seg = 0; seg < segments(); ++seg)
        points.emplace_back(timeToX(seg, segmentTime(seg, morph), morph), levelToY(segmentLevel(seg, morph)));
    return points;
}

void kxEnvelope::selectHandleAt(QPoint point) {
    setSelectedHandle(handleAt(handlePoints(false), point));
}

// The nearest one whose picture, or 16 x 16 pixels around it, contains the point. Locked ones stand back.
int kxEnvelope::handleAt(const std::vector<QPointF>& points, QPoint point) {
    int found = -1, nearest = 2 * (width() * width() + height() * height());
    for (int h = 0; h < static_cast<int>(points.size()); ++h) {
        const bool levelLocked = isLocked(levelLockMask, h), timeLocked = isLocked(timeLockMask, h);
        if (levelLocked && timeLocked) continue;
        QRect area = handleRect(points[h].x(), points[h].y(), layer(handleLayer()).getFrame(h));
        const int wider = std::max(16 - area.width(), 0), higher = std::max(16 - area.height(), 0);
        area.adjust(-(wider / 2), -(higher / 2), wider - wider / 2, higher - higher / 2);
        if (!area.contains(point)) continue;
        const int dx = point.x() - (area.left() + area.right()) / 2 - handleOffset_.x();
        const int dy = point.y() - (area.top() + area.bottom()) / 2 - handleOffset_.y();
        int distance = dx * dx + dy * dy;
        if (levelLocked || timeLocked) distance = 2 * distance + 2;
        if (distance < nearest || (distance == nearest && (dx > 0 || dy > 0))) {
            nearest = distance;
            found = h;
        }
    }
    return found;
}

kxEnvelope::MorphDisplay kxEnvelope::morphDisplay() const {
    if (!showMorph_ || !isLayer(morphEnableLayer_)) return BaseOnly;
    return Os::pressedModifiers() & Qt::ShiftModifier ? MorphEdited : MorphBehind;
}

void kxEnvelope::renderLayers(QPainter& painter) {
    int hidden = 0;
    const auto hide = [&](int number) {
        if (isLayer(number)) hidden |= 1 << (number - 1);
    };
    for (const int number : {handleLayer(), handleAutomationLayer(), selectionLayer(), morphEnableLayer_}) hide(number);
    if (handleShape_) hide(shapeHandleLayer_);
    if (showMorph_) hide(morphDisableLayer_);
    paintLayers(painter, 0, 2, hidden);

    if (segments() == 0) return;
    drawnMorph_ = morphDisplay();
    if (drawnMorph_ == MorphBehind) drawEnvelope(painter, true);
    drawEnvelope(painter, false);
    if (drawnMorph_ == MorphEdited) drawEnvelope(painter, true);
    drawHandles(painter, drawnMorph_ == MorphEdited);
}

void kxEnvelope::drawEnvelope(QPainter& painter, bool morph) {
    const std::vector<QPointF> points = handlePoints(morph);
    std::vector<QPointF> path{points[0]};
    for (int seg = 0; seg < segments(); ++seg) {
        const double shape = segmentShape(seg, morph);
        const QPointF from = points[seg], way = points[seg + 1] - from;
        const int steps = handleShape_ && std::abs(shape - 0.5) >= 0.0001 ? static_cast<int>(way.x()) : 0;
        for (int i = 1; i < steps; ++i) {
            const double a = double(i) / steps;
            path.emplace_back(from.x() + way.x() * a, from.y() + way.y() * shapeCurve(a, shape));
        }
        path.push_back(points[seg + 1]);
    }
    drawLine(painter, layer(morph ? morphEnableLayer_ : 1), path.data(), static_cast<int>(path.size()));
}

void kxEnvelope::drawHandles(QPainter& painter, bool morph) {
    const std::vector<QPointF> points = handlePoints(morph);
    const auto drawAt = [&](QPointF point, const kxPixmap& image) {
        drawHandle(painter, handleRect(point.x(), point.y(), image), image);
    };
    for (int h = 0; h < static_cast<int>(points.size()); ++h) {
        if (!isLocked(timeLockMask, h) || !isLocked(levelLockMask, h)) {
            drawAt(points[h], layer(handleLayer()).getFrame(h));
            const int state = h < tableSize ? automationStates_[h] : -1;
            if (state >= 0 && isLayer(handleAutomationLayer())) {
                const kxPixmap image = layer(handleAutomationLayer()).getFrame(state);
                painter.drawImage(handleRect(points[h].x(), points[h].y(), image), image);
            }
            if (h == selectedHandle_ && isLayer(selectionLayer()))
                drawAt(points[h], layer(selectionLayer()).getFrame(h));
        }
        if (h < segments() && handleShape_ && isLayer(shapeHandleLayer_) && !isLocked(shapeLockMask, h + 1)) {
            const QPointF way = points[h + 1] - points[h];
            const QPointF middle(way.x() / 2, way.y() * shapeCurve(0.5, segmentShape(h, morph)));
            drawAt(points[h] + middle, layer(shapeHandleLayer_).getFrame(h));
        }
    }
}

bool kxEnvelope::event(QEvent* event) {
    if (event->type() == QEvent::Enter) shiftTimer_.start();
    if (event->type() == QEvent::Leave) shiftTimer_.stop();
    return kxLineUser::event(event);
}

void kxEnvelope::beginEdit(int seg) {
    endEdit();
    edited_ = seg;
    emit beginSegmentChange(seg);
}

void kxEnvelope::endEdit() {
    drag_ = NoDrag;
    if (const auto seg = std::exchange(edited_, std::nullopt)) emit endSegmentChange(*seg);
}

void kxEnvelope::mousePressEvent(QMouseEvent* event) {
    const QPointer<kxEnvelope> alive = this;
    kxLineUser::mousePressEvent(event);
    if (!alive || segments() == 0) return;
    event->accept();
    const bool morph = event->modifiers() & Qt::ShiftModifier;
    const QPoint point = event->pos();
    const std::vector<QPointF> points = handlePoints(morph);
    setSelectedHandle(handleAt(points, point));
    if (event->button() == Qt::RightButton && selectedHandle_ >= 0)
        emit handleRightClicked(selectedHandle_, point.x(), point.y());
    if (!alive || event->button() != Qt::LeftButton) return;

    const bool resets = (event->modifiers() & ~Qt::ShiftModifier) == Qt::AltModifier;
    Drag drag = DragHandle;
    int seg = selectedHandle_ - 1;
    if (selectedHandle_ < 0) {  // a segment's middle half takes its shape
        drag = DragShape;
        for (seg = 0; handleShape_ && seg < segments(); ++seg) {
            const double from = points[seg].x(), to = points[seg + 1].x(), margin = (to - from) / 4;
            if (point.x() >= from + margin && point.x() <= to - margin) break;
        }
        if (!handleShape_ || seg == segments()) return;
        setSelectedHandle(seg);
    }
    lastPoint_ = point;
    levelBeyond_ = timeBeyond_ = 0;
    beginEdit(seg);
    if (!alive) return;
    if (!resets) {
        drag_ = drag;
    } else if (drag == DragHandle) {
        reset(seg, morph);
    } else if (!isLocked(shapeLockMask, seg + 1)) {
        requestShape(seg, seg < tableSize ? shapeDefaults[seg] : 0.5, morph);
    }
}

void kxEnvelope::reset(int seg, bool morph) {
    const auto standard = [=](const auto& defaults) { return seg < tableSize ? defaults[std::max(seg, 0)] : 0.5; };
    const QPointer<kxEnvelope> alive = this;
    if (!isLocked(levelLockMask, seg + 1)) requestLevel(seg, standard(levelDefaults), morph);
    if (alive && has(seg) && !isLocked(timeLockMask, seg + 1)) requestTime(seg, standard(timeDefaults), morph);
}

void kxEnvelope::mouseMoveEvent(QMouseEvent* event) {
    if (drag_ == NoDrag) return;
    event->accept();
    if (!(event->buttons() & Qt::LeftButton)) {  // the release went elsewhere
        endEdit();
        return;
    }
    const QPoint moved = event->pos() - std::exchange(lastPoint_, event->pos());
    const bool morph = event->modifiers() & Qt::ShiftModifier;
    const double speed = event->modifiers() & Qt::ControlModifier ? 0.1 : 1;
    const double level = levelHeight() > 0 ? -moved.y() / levelHeight() * speed : 0;
    const int seg = *edited_;
    if (seg >= segments()) return;  // they became fewer
    if (drag_ == DragShape) {
        dragShape(seg, level, morph);
        return;
    }
    const double width = has(seg) ? timeWidth(seg, morph) : 0;
    const QPointer<kxEnvelope> alive = this;
    dragLevel(seg, level, morph);
    if (alive && width != 0 && has(seg)) dragTime(seg, moved.x() / width * speed, morph);
}

void kxEnvelope::dragShape(int seg, double delta, bool morph) {
    if (isLocked(shapeLockMask, seg + 1)) return;
    if (segmentLevel(seg, morph) > segmentLevel(seg - 1, morph)) delta = -delta;
    requestShape(seg, std::clamp(segmentShape(seg, morph) + delta, 0.0, 1.0), morph);
}

// Both ends of the sustain segment have one level.
void kxEnvelope::dragLevel(int seg, double delta, bool morph) {
    const int handle = seg + 1;
    if (isLocked(levelLockMask, handle)) return;
    const double level = hold(segmentLevel(seg, morph) + delta, levelBeyond_);
    const QPointer<kxEnvelope> alive = this;
    requestLevel(seg, level, morph);
    const int otherEnd = 2 * sustainSeg_ - handle;
    if (alive && handle > 0 && (handle == sustainSeg_ || handle == sustainSeg_ + 1) && otherEnd < segments())
        requestLevel(otherEnd, level, morph);
}

void kxEnvelope::dragTime(int seg, double delta, bool morph) {
    if (!isLocked(timeLockMask, seg + 1)) requestTime(seg, hold(segmentTime(seg, morph) + delta, timeBeyond_), morph);
}

// Without Shift the morph envelope stays where it is: its offset takes up what the base has moved.
void kxEnvelope::requestLevel(int seg, double level, bool morph) {
    const auto base = [=, this] { return seg < 0 ? base_.start : base_.segments[seg].level; };
    const auto changeOffset = [=, this](double offset) {
        seg < 0 ? emit changeMorphStartLevel(offset) : emit changeMorphSegmentLevel(seg, offset);
    };
    if (morph) {
        changeOffset(level - base());
        return;
    }
    const double end = base() + (seg < 0 ? morph_.start : morph_.segments[seg].level);
    const QPointer<kxEnvelope> alive = this;
    seg < 0 ? emit changeStartLevel(level) : emit changeSegmentLevel(seg, level);
    if (alive && showMorph_ && seg < segments()) changeOffset(end - base());
}

void kxEnvelope::requestTime(int seg, double time, bool morph) {
    if (morph) {
        emit changeMorphSegmentTime(seg, time - base_.segments[seg].time);
        return;
    }
    const double end = base_.segments[seg].time + morph_.segments[seg].time;
    const QPointer<kxEnvelope> alive = this;
    emit changeSegmentTime(seg, time);
    if (alive && showMorph_ && has(seg)) emit changeMorphSegmentTime(seg, end - base_.segments[seg].time);
}

void kxEnvelope::requestShape(int seg, double shape, bool morph) {
    if (morph)
        emit changeMorphSegmentShape(seg, shape - base_.segments[seg].shape);
    else
        emit changeSegmentShape(seg, shape);
}

void kxEnvelope::mouseReleaseEvent(QMouseEvent* event) {
    event->accept();
    setSelectedHandle(-1);
    endEdit();
}

void kxEnvelope::contextMenuEvent(QContextMenuEvent* event) {
    const QPointer<kxEnvelope> alive = this;
    endEdit();  // the menu may take the release
    if (alive) kxLineUser::contextMenuEvent(event);
}

void kxEnvelope::hideEvent(QHideEvent*) {
    endEdit();
}
