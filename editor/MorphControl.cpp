#include "editor/MorphControl.h"

#include <QtGui/QMouseEvent>
#include <QtGui/QPainter>
#include <QtWidgets/QToolTip>
#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "platform/os/desktop.h"

namespace {

constexpr float reach = 0.04f;   // how far from a point or a line the pointer still takes it
constexpr float magnet = 0.02f;  // how near to another point a dragged one jumps onto it
const QColor lineColour(100, 124, 160);

QCursor pointer(const char* name, int x, int y) {
    return QCursor(QPixmap::fromImage(kxPixmap(QString("ui/png/Mousepointer/%1.png").arg(name))), x, y);
}

bool pressesControl() {
    return Os::pressedModifiers() & Qt::ControlModifier;
}

// Orange when neutral, red when fast, blue when slow.
QColor speedColour(float speed) {
    const float slower = 0.5f - speed;
    if (slower <= 0) return QColor(250, int(140 + slower * 280), 0);
    return QColor(int(250 - slower * 500), int(140 + slower * 100), int(slower * 500));
}

}  // namespace

MorphControl::MorphControl(QWidget* parent)
    : kxLineUser(parent), arrow_(pointer("mpArrow", 4, 4)), upDown_(pointer("mpMoveVer", 8, 8)) {
    setCursor(arrow_);
    connect(&timer_, &QTimer::timeout, this, &MorphControl::idle);
    timer_.start(40);
}

void MorphControl::setView(const View& view) {
    const bool samePath = std::memcmp(&view.block, &view_.block, sizeof view.block) == 0 &&
                          view.automatic == view_.automatic && view.timed == view_.timed &&
                          view.gridDivisions == view_.gridDivisions;
    const bool sameCount = view.block.pointCount == view_.block.pointCount;
    view_ = view;
    placeMarker();
    if (samePath) return;
    if (!sameCount && (drag_ == DragPoint || drag_ == DragSpeed)) endDrag();  // the numbers mean others now
    if (!sameCount || view.timed) leaveSegment();
    path_ = {};
    requestRedraw();
}

void MorphControl::placeMarker() {
    change(layer(6).pixmapOffset, pixelAt(view_.position) - QPoint(1, 1) * margin());
}

MorphControl::Point MorphControl::fieldAt(QPoint pixel) {
    const auto share = [&](int place, int length) {
        return std::clamp(static_cast<float>(place - margin()) / static_cast<float>(length), 0.0f, 1.0f);
    };
    return {share(pixel.x(), room().width()), 1 - share(pixel.y(), room().height())};
}

QPoint MorphControl::pixelAt(Point place) {
    return QPoint(int(place.x * room().width()), int((1 - place.y) * room().height())) + QPoint(1, 1) * margin();
}

MorphControl::Point MorphControl::grabbedAt(QPoint pixel) {
    const QPointF way = pixel - press_;
    return {snapped(std::clamp(grabbed_.x + float(way.x() / room().width()), 0.0f, 1.0f)),
            std::clamp(grabbed_.y - float(way.y() / room().height()), 0.0f, 1.0f)};
}

float MorphControl::snapped(float x) const {
    const auto divisions = static_cast<float>(view_.gridDivisions);
    return divisions > 0 ? std::floor(divisions * x + 0.5f) / divisions : x;
}

// The nearest one; of two in the same place the later.
int MorphControl::pointAt(Point place) const {
    int found = -1;
    float nearest = 1;
    for (int i = view_.block.pointCount - 1; i >= 0; --i) {
        const float x = place.x - pathPoint(i).x, y = place.y - pathPoint(i).y, distance = std::hypot(x, y);
        if (std::abs(x) >= reach || std::abs(y) >= reach || distance >= nearest) continue;
        nearest = distance;
        found = i;
    }
    return found;
}

int MorphControl::segmentAt(Point place) const {
    int found = -1;
    float nearest = reach;
    for (int i = 0; i < view_.block.segmentCount(); ++i) {
        const Point from = pathPoint(i), to = pathPoint(i + 1);
        const float x = to.x - from.x, y = to.y - from.y, square = x * x + y * y;
        const float share = square > 0 ? ((place.x - from.x) * x + (place.y - from.y) * y) / square : 0;
        const Point on = view_.block.pointAt(i, std::clamp(share, 0.0f, 1.0f));
        const float distance = std::hypot(place.x - on.x, place.y - on.y);
        if (distance >= nearest) continue;
        nearest = distance;
        found = i;
    }
    return found;
}

void MorphControl::mousePressEvent(QMouseEvent* event) {
    event->accept();
    if (event->buttons() & Qt::RightButton) {
        endDrag();  // the menu may take the release
        emit contextMenuRequested(mapToGlobal(event->pos()));
        return;
    }
    if (event->button() != Qt::LeftButton) return;
    endDrag();
    jumpTicks_ = 0;  // of a click just before
    press_ = event->pos();
    mayDoubleClick_ = hoveredSegment_ < 0;
    const Point place = fieldAt(press_);
    const QRect marker(layer(6).pixmapOffset, QSize(1, 1) * (layer(6).getFrame(0).width() + 1));
    if (hoveredSegment_ >= 0) {
        drag_ = DragSpeed;
        grabbedSpeed_ = 2 * view_.block.speeds[hoveredSegment_] - 1;
    } else if (!view_.automatic && marker.contains(press_)) {
        drag_ = DragMarker;
        grabbed_ = view_.position;
    } else if (const int point = pointAt(place); point >= 0) {
        drag_ = DragPoint;
        draggedPoint_ = point;
        pointMoved_ = false;
        grabbed_ = pathPoint(point);
    } else {
        drag_ = DragAnywhere;
        if (!view_.automatic) jumpTicks_ = 5;
    }
    showPointer(drag_ == DragSpeed);
}

void MorphControl::mouseMoveEvent(QMouseEvent* event) {
    event->accept();
    if (!(event->buttons() & Qt::LeftButton)) endDrag();  // the release went elsewhere
    const QPoint pixel = event->pos();
    switch (drag_) {
        case NoDrag: hover(pixel); break;
        case DragSpeed: {
            const float speed = std::clamp(grabbedSpeed_ - 0.01f * float(pixel.y() - press_.y()), -1.0f, 1.0f);
            showTip(pixel, QString("Speed Offset: %1").arg(qRound(speed * 100)));
            emit subSpeedChangeRequested(hoveredSegment_, speed);
            break;
        }
        case DragMarker:
            mayDoubleClick_ = false;
            requestPosition(grabbedAt(pixel));
            break;
        case DragAnywhere: {
            jumpTicks_ = 0;
            const Point place = fieldAt(pixel);
            requestPosition({snapped(place.x), place.y});
            break;
        }
        case DragPoint: {
            Point place = grabbedAt(pixel);
            for (int i = 0; i < view_.block.pointCount; ++i) {
                const Point other = pathPoint(i);
                if (i != draggedPoint_ && std::abs(place.x - other.x) < magnet && std::abs(place.y - other.y) < magnet)
                    place = other;
            }
            pointMoved_ = true;
            emit movePointRequested(draggedPoint_, place.x, place.y);
            break;
        }
    }
}

void MorphControl::mouseReleaseEvent(QMouseEvent* event) {
    event->accept();
    if (event->button() != Qt::LeftButton) return;
    if (drag_ == DragPoint && !pointMoved_ && !view_.automatic) jumpTicks_ = 3;
    endDrag();
}

void MorphControl::mouseDoubleClickEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) {
        mousePressEvent(event);
        return;
    }
    event->accept();
    if (!mayDoubleClick_) return;
    jumpTicks_ = 0;
    Point place = fieldAt(event->pos());
    if (const int point = pointAt(place); point >= 0) {
        emit deletePointRequested(point);
        return;
    }
    const int segment = segmentAt(place);
    place.x = snapped(place.x);
    if (pointAt(place) >= 0) return;
    if (segment < 0)
        emit createPointRequested(place.x, place.y);
    else
        emit createPointOnLineRequested(segment + 1, place.x, place.y);
}

void MorphControl::contextMenuEvent(QContextMenuEvent* event) {
    event->accept();  // the press has asked for it
}

void MorphControl::leaveEvent(QEvent* event) {
    leaveSegment();
    kxLineUser::leaveEvent(event);
}

void MorphControl::hideEvent(QHideEvent*) {
    endDrag();
    jumpTicks_ = 0;
}

void MorphControl::resizeEvent(QResizeEvent*) {
    path_ = {};
    placeMarker();
}

void MorphControl::requestPosition(Point place) {
    if (view_.automatic) return;
    if (!positionMoves_) emit beginValueChange();
    positionMoves_ = true;
    emit stateChangeRequest(place.x, place.y);
}

void MorphControl::endDrag() {
    if (drag_ == DragSpeed) leaveSegment();
    drag_ = NoDrag;
    if (std::exchange(positionMoves_, false)) emit endValueChange();
}

void MorphControl::hover(QPoint pixel) {
    if (view_.timed) return;
    const bool edits = pressesControl();
    showPointer(edits);
    const int segment = edits ? segmentAt(fieldAt(pixel)) : -1;
    if (segment < 0) {
        leaveSegment();
        return;
    }
    if (segment != hoveredSegment_) path_ = {};
    change(hoveredSegment_, segment);
    showTip(pixel, QString("Speed Offset:  %1").arg(qRound((view_.block.speeds[segment] - 0.5f) * 200)));
}

void MorphControl::leaveSegment() {
    if (std::exchange(showsTip_, false)) QToolTip::hideText();
    if (hoveredSegment_ < 0) return;
    hoveredSegment_ = -1;
    path_ = {};
    requestRedraw();
}

// It follows the pointer, for it is bound to the place around it.
void MorphControl::showTip(QPoint pixel, const QString& text) {
    showsTip_ = true;
    QToolTip::showText(mapToGlobal(pixel), text, this, QRect(pixel - QPoint(50, 10), QSize(100, 20)));
}

void MorphControl::showPointer(bool upDown) {
    if (upDown != std::exchange(showsUpDown_, upDown)) setCursor(upDown ? upDown_ : arrow_);
}

void MorphControl::idle() {
    if (jumpTicks_ > 0 && --jumpTicks_ == 0) {
        mayDoubleClick_ = false;
        requestPosition(fieldAt(press_));
        if (drag_ == NoDrag) endDrag();
    }
    if (drag_ == NoDrag && showsUpDown_ && !pressesControl()) {
        showPointer(false);
        leaveSegment();
    }
    // There and back through the marker's pictures.
    const int last = layer(6).isSequence() ? layer(6).frameCount() - 1 : 0;
    animationStep_ = last > 0 ? (animationStep_ + 1) % (2 * last) : 0;
    setPosition(view_.automatic ? last - std::abs(last - animationStep_) : 0);
}

void MorphControl::renderLayers(QPainter& painter) {
    paintLayers(painter, position());
    if (path_.isNull()) {
        path_ = QImage(size(), QImage::Format_ARGB32_Premultiplied);
        path_.fill(0);
        QPainter picture(&path_);
        drawPath(picture);
    }
    painter.drawImage(0, 0, path_);
}

void MorphControl::drawPath(QPainter& painter) {
    const QColor gridColour(lineColour.red(), lineColour.green(), lineColour.blue(), 60);
    for (int i = 0; view_.gridDivisions > 0 && i <= view_.gridDivisions; ++i) {
        const int x = margin() + i * room().width() / view_.gridDivisions;
        drawPathLine(painter, QPoint(x, 0), QPoint(x, height()), 0.2, gridColour);
    }

    for (int i = 0; i < view_.block.segmentCount(); ++i) {
        const double thickness = view_.automatic ? 1 : 0.2;
        const double hovered = view_.automatic ? 2 : 1;
        drawPathLine(painter, pixelAt(pathPoint(i)), pixelAt(pathPoint(i + 1)),
                     i == hoveredSegment_ ? hovered : thickness,
                     view_.automatic ? speedColour(view_.timed ? 0.5f : view_.block.speeds[i]) : lineColour);
    }

    const int grey = view_.automatic ? 160 : 100;
    const kxPixmap point = kxPixmap::tinted(layer(7).getFrame(0), QColor(grey, grey, grey), 255);
    for (int i = 0; i < view_.block.pointCount; ++i)
        painter.drawImage(pixelAt(pathPoint(i)) - QPoint(1, 1) * (point.width() / 2), point);
}

void MorphControl::drawPathLine(QPainter& painter, QPointF from, QPointF to, double thickness, const QColor& colour) {
    setThickness(thickness);
    setLeftColor(colour);
    setMidColor(colour);
    setRightColor(colour);
    const QPointF line[] = {from, to};
    drawLine(painter, layer(1), line, 2);
}
