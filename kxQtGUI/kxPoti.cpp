#include "kxQtGUI/kxPoti.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double pi = std::numbers::pi;

int normalised(int angle) {
    return angle >= 0 ? angle % 360 : 360 - -angle % 360;
}

double radians(int degrees) {
    return degrees * pi / 180;
}

}  // namespace

kxPoti::kxPoti(QWidget* parent) : kxValueFrame(parent) {
    value_ = 0.5;
    minWidth_ = 0.02;
    setFocusPolicy(static_cast<Qt::FocusPolicy>(4));  // by the wheel alone
}

void kxPoti::setMinAngle(int angle) {
    change(minAngle_, normalised(angle));
}

void kxPoti::setMaxAngle(int angle) {
    change(maxAngle_, normalised(angle));
}

void kxPoti::setValue(double value) {
    if (std::isnan(value)) return;
    setPositionWithoutValue(layer(1).isSequence() ? layer(1).frameAt(std::clamp(value, 0.0, 1.0)) : 0);
    change(value_, std::clamp(value, 0.0, 1.0));
}

void kxPoti::setPosition(int pos) {
    if (pos == position()) return;
    setPositionWithoutValue(pos);
    setValue(layer(1).isSequence() ? double(pos) / (layer(1).frameCount() - 1) : 0);
    setPositionWithoutValue(pos);
}

double kxPoti::angleAtPoint(QPoint point) const {
    const double angle = std::atan2(height() * 0.5 - point.y(), point.x() - width() * 0.5);
    return (angle >= -pi / 2 ? 1.5 * pi : -pi / 2) - angle;
}

double kxPoti::angleForValue(double value) const {
    const double from = radians(minAngle_), to = radians(maxAngle_ + (maxAngle_ < minAngle_ ? 360 : 0));
    return from + (to - from) * value;
}

QPointF kxPoti::directionOf(double value) const {
    const double angle = angleForValue(value);
    return {-std::sin(angle), std::cos(angle)};
}

double kxPoti::valueAtAngle(double angle) const {
    const double from = angleForValue(0), to = angleForValue(1);
    if (angle < from) angle += 2 * pi;
    if (angle < from || angle > to) angle = editedValue() > 0.5 ? to : from;
    return (angle - from) / (to - from);
}

void kxPoti::startDrag(QPoint point) {
    dragPoint_ = point;
    dragValue_ = editedValue();
}

void kxPoti::mousePressEvent(QMouseEvent* event) {
    const QPointer<kxPoti> alive = this;
    kxValueFrame::mousePressEvent(event);
    if (alive) beginGesture();
    if (!alive) return;
    chooseEdit(event->modifiers(), true);
    if (event->modifiers() == Qt::AltModifier && event->buttons() & Qt::LeftButton) requestDefault();
    if (alive) startDrag(event->pos());
}

void kxPoti::mouseReleaseEvent(QMouseEvent* event) {
    const QPointer<kxPoti> alive = this;
    kxValueFrame::mouseReleaseEvent(event);
    if (releaseMode_ == snapToDefault) {
        setValue(defaultValue());
        emit valueChanged(defaultValue());
    }
    if (alive) endGesture();
    if (alive && event->button() == Qt::LeftButton) emit displayValueRequested();
    if (alive) chooseEdit({}, false);
}

void kxPoti::mouseMoveEvent(QMouseEvent* event) {
    if (event->modifiers() == Qt::AltModifier || !gesture_ || !(event->buttons() & Qt::LeftButton)) return;
    if (knobMode_ == Circular || knobMode_ == RelativeCircular)
        dragTurning(*event);
    else
        dragLinear(*event);
}

void kxPoti::dragTurning(const QMouseEvent& event) {
    const bool fine = event.modifiers() & Qt::ControlModifier;
    const double angle = angleAtPoint(event.pos());
    double value;
    if (knobMode_ == Circular && !fine) {
        value = valueAtAngle(angle);
        if (inverted()) value = 1 - value;
    } else {
        double turn = std::remainder(angle - angleAtPoint(dragPoint_), 2 * pi);
        if (fine) turn *= 0.1;
        if (inverted()) turn = -turn;
        value = editedValue() + turn / (1.5 * pi);  // three quarters of a turn for the whole range
    }
    const QPointer<kxPoti> alive = this;
    requestValueChange(std::clamp(value, 0.0, 1.0));
    if (alive) startDrag(event.pos());
}

void kxPoti::dragLinear(const QMouseEvent& event) {
    const QPoint moved = event.pos() - dragPoint_;
    const int pixels = std::abs(moved.x()) <= std::abs(moved.y()) ? -moved.y() : moved.x();
    const double step = pixels * resolution_ * (event.modifiers() & Qt::ControlModifier ? 0.1 : 1);
    double value = dragValue_ + step;
    if (continuousDial_) {
        const double beyond = continuousDialSteps_ > 0 ? 0.5 / continuousDialSteps_ : 0;
        if (value > 1 + beyond)
            value -= 1;
        else if (value < -beyond)
            value += 1;
    }
    const QPointer<kxPoti> alive = this;
    requestValueChange(std::clamp(value, 0.0, 1.0));
    if (alive) reportValueStep(step);
    if (alive && dragValue_ != value_) startDrag(event.pos());  // until it follows, the way adds up
}

void kxPoti::wheelEvent(QWheelEvent* event) {
    const QPoint delta = event->angleDelta();
    double step = (delta.y() ? delta.y() : -delta.x()) / 12000.0;
    if (event->modifiers() & Qt::ControlModifier) step *= 0.1;
    chooseEdit(event->modifiers(), true);
    event->accept();
    const QPointer<kxPoti> alive = this;
    step = turnWheel(step, false);
    if (alive) reportValueStep(step);
}

void kxPoti::renderLayers(QPainter& painter) {
    for (int number = layerCount; number >= 1; --number)
        if (layer(number).drawIntensity > 0 && layer(number).drawMode != RenderData::AboveText)
            renderLayer(painter, number);
}

void kxPoti::renderLayer(QPainter& painter, int number) {
    RenderData& shown = layer(number);
    if (number == automationLayer()) {
        if (automation() >= 0) paintFrame(painter, shown, automation());
    } else if (number == cautionLayer_) {
        if (caution_ >= 0) paintFrame(painter, shown, caution_);
    } else if (number == coronaBackgroundLayer_ && shown.hasContent()) {
        paintFrame(painter, shown, shown.isSequence() && enableOffsetCorona());
    } else if (number == coronaLayer() && shown.hasContent()) {
        if (!enableOffsetCorona()) return;
        const auto [from, to] = offsetRange();
        if (shown.isSequence())
            paintLayerAt(painter, shownValue(), number);
        else
            paintCorona(painter, shown, {}, from, to);
    } else if (number == (showMorph() ? morphEnableLayer() : morphDisableLayer()) && shown.hasContent()) {
        const auto [from, to] = coronaRange();
        paintCorona(painter, shown, morphOffset(), inverted() ? 1 - to : from, inverted() ? 1 - from : to);
    } else if (number == (showMorph() ? morphDisableLayer() : morphEnableLayer())) {
        return;
    } else if (knobRadius_ < 1) {
        paintLayerAt(painter, shownValue(), number);
    } else {
        const QPointF place = directionOf(shownValue()) * knobRadius_;
        const QPoint centre = QPoint(width() / 2, height() / 2) + knobOffset_ + shown.pixmapOffset;
        shown.draw(painter, shown.getFrame(shown.isSequence() ? shown.frameAt(shownValue()) : 0),
                   QPoint(int(centre.x() + place.x()), int(centre.y() + place.y())));
    }
}

std::pair<double, double> kxPoti::offsetRange() const {
    const double end = std::clamp(value_ + valueOffset(), 0.0, 1.0);
    if (offsetCoronaType() == Relative) return std::minmax({value_, end});
    return {std::clamp(std::min(zeroValue() - minWidth_ / 2, end), 0.0, 1.0),
            std::clamp(std::max(zeroValue() + minWidth_ / 2, end), 0.0, 1.0)};
}

void kxPoti::paintCorona(QPainter& painter, RenderData& layer, QPoint centreOffset, double from, double to) {
    if (from == to) return;
    QPoint position = layer.pixmapOffset;
    kxPixmap image = layer.placedImage(layer.getFrame(0), position);
    const QPointF centre = QPoint(image.width() / 2, image.height() / 2) + centreOffset;
    const double radius = std::max(width(), height());
    kxPixmap::clearOutsideWedge(image, centre, centre + directionOf(from) * radius, centre + directionOf(to) * radius);
    layer.compose(painter, image, position);
}

void kxPoti::paint(QPaintEvent* event) {
    ChildPainter::paint(event);
    QPainter painter(this);
    for (int number = 1; number <= layerCount; ++number) {
        RenderData& shown = layer(number);
        if (shown.text.isEmpty()) continue;
        if (shown.prerender && !shown.prerendered().isNull()) {
            painter.drawImage(0, 0, shown.prerendered());
            painter.drawImage(shown.pixmapOffset, shown.getFrame(position()));
            return;
        }
        painter.setOpacity(shown.drawIntensity / 255.0);
        paintText(painter, shown, formatValueText(shown.text, shownValue(), this));
    }
    painter.setOpacity(1);
    for (int number = layerCount; number >= 1; --number) {
        RenderData& shown = layer(number);
        if (shown.drawMode != RenderData::AboveText || shown.prerender) continue;
        const kxPixmap frame = shown.getFrame(position());
        painter.drawImage(shown.pixmapOffset + alignedOffset(frame.size(), size(), shown.pixmapAlignment), frame);
    }
}
