#include "kxQtGUI/kxFader.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>

kxMeter::kxMeter(QWidget* parent) : kxValueFrame(parent) {
    setMouseTracking(true);
    setFocusPolicy(static_cast<Qt::FocusPolicy>(4));  // by the wheel alone
}

void kxMeter::setValue(double value) {
    if (!std::isnan(value)) change(value_, std::clamp(value, 0.0, 1.0));
}

QRect kxMeter::area(int start, int length, int acrossStart, int acrossLength) const {
    return horizontal_ ? QRect(start, acrossStart, length, acrossLength)
                       : QRect(acrossStart, start, acrossLength, length);
}

double kxMeter::valueAtPoint(QPoint point) const {
    const double value = double(along(point) - beginHandleOffset_) / std::max(travel(), 1);
    return inverted() ? 1 - value : value;
}

void kxMeter::mousePressEvent(QMouseEvent* event) {
    event->accept();
    chooseEdit(event->modifiers(), showMorph());
    if ((event->buttons() & (Qt::LeftButton | Qt::RightButton)) != Qt::LeftButton) return;
    dragValue_ = valueAtPoint(event->pos());
    const QPointer<kxMeter> alive = this;
    beginGesture();
    if (alive && event->modifiers() == Qt::AltModifier) {
        requestDefault();
        if (alive) endGesture();
    } else if (alive && !editsMorphEnd()) {  // the morph's end only moves with the mouse
        mouseMoveEvent(event);
    }
}

void kxMeter::mouseReleaseEvent(QMouseEvent* event) {
    event->accept();
    if (event->button() != Qt::LeftButton) return;
    if (gesture_)
        endGesture();
    else
        emit displayValueRequested();
}

void kxMeter::mouseMoveEvent(QMouseEvent* event) {
    event->accept();
    if (!(event->buttons() & Qt::LeftButton)) {
        endGesture();  // the release went elsewhere
        return;
    }
    if (event->modifiers() == Qt::AltModifier || !gesture_) return;
    double value = valueAtPoint(event->pos());
    if (event->modifiers() & Qt::ControlModifier)
        value = dragValue_ + (value - dragValue_) * 0.25;
    else
        dragValue_ = value;
    if (value != editedValue()) requestValueChange(std::clamp(value, 0.0, 1.0));
}

void kxMeter::wheelEvent(QWheelEvent* event) {
    event->accept();
    chooseEdit(event->modifiers(), showMorph());
    const QPoint delta = event->angleDelta();
    double step = (delta.y() ? delta.y() : delta.x()) / 6000.0;
    if (invMouseWheel_) step = -step;
    if (event->modifiers() & Qt::ShiftModifier) step *= 0.1;
    turnWheel(step, true);
}

void kxMeter::renderLayers(QPainter& painter) {
    for (int number = layerCount; number >= 1; --number) {
        RenderData& shown = layer(number);
        const bool isHandle = number == handleLayer_ && (faderMode_ != AnimatedFader || shown.isSequence());
        if (shown.drawIntensity <= 0 || number == coronaLayer() || isHandle) continue;
        if (number == automationLayer()) {
            if (automation() >= 0) paintFrame(painter, shown, automation());
        } else if (number == (showMorph() ? morphEnableLayer() : morphDisableLayer()) && shown.hasContent()) {
            renderCorona(painter, shown);
        } else if (number != (showMorph() ? morphDisableLayer() : morphEnableLayer())) {
            paintLayerAt(painter, value_, number);
        }
    }
    renderHandle(painter);
    if (enableOffsetCorona() && valueOffset() != 0) renderOffsetMarker(painter);
}

// A strip of the picture, cut along the travel.
void kxMeter::renderCorona(QPainter& painter, RenderData& layer) {
    QPoint position = layer.pixmapOffset;
    const kxPixmap image = layer.placedImage(layer.getFrame(0), position);
    auto [from, to] = coronaRange();
    if (inverted()) std::tie(from, to) = std::pair(1 - to, 1 - from);
    const int start = int(along(image.size()) * from + along(morphOffset()));
    const int end = int(along(image.size()) * to + along(morphOffset()));
    const QPoint& offset = morphOffset();
    const QRect kept = horizontal_ ? QRect(start, offset.y(), end - start, image.height())
                                   : QRect(offset.x(), start, image.width(), end - start);
    QImage strip(image.size(), QImage::Format_ARGB32_Premultiplied);
    strip.fill(0);
    QPainter(&strip).drawImage(kept, image, kept);
    layer.compose(painter, strip, position);
}

void kxMeter::renderHandle(QPainter& painter) {
    if (!isLayer(handleLayer_)) return;
    RenderData& shown = layer(handleLayer_);
    if (shown.drawIntensity <= 0 || !shown.hasContent()) return;
    if (faderMode_ == AnimatedFader) {
        if (shown.isSequence()) paintFrame(painter, shown, shown.frameAt(shownValue()));
        return;
    }

    const kxPixmap frame = shown.getFrame(0);
    const int begin = beginHandleOffset_, position = positionOf(shownValue());
    const int offset = along(shown.pixmapOffset), middle = begin + travel() / 2;
    const int length = along(frame.size()), width = horizontal_ ? frame.height() : frame.width();
    const int acrossOffset = horizontal_ ? shown.pixmapOffset.y() : shown.pixmapOffset.x();
    const int acrossMiddle = (horizontal_ ? height() : this->width()) / 2;
    QRect target;
    painter.save();
    switch (faderMode_) {
        case MoveFader:
            target = area(position + offset - (length - 1) / 2, length, acrossMiddle + acrossOffset - (width - 1) / 2,
                          width);
            break;
        case ResizeFader: {
            const int start = inverted() ? position : begin + offset;
            const int barLength = inverted() ? begin + travel() - start : position - begin;
            target = area(start, barLength, acrossMiddle + acrossOffset - width / 2, width);
            break;
        }
        case ClipFader:
            target = area(begin, travel(), acrossMiddle - width / 2, width);
            painter.setClipRect(inverted() ? area(position, along(size()) - position, 0, 1 << 14)
                                           : area(0, position, 0, 1 << 14));
            break;
        default:
            target = area(begin + offset, travel(), acrossMiddle + acrossOffset - width / 2, width);
            painter.setClipRect(
                area(std::min(position, middle), position == middle ? 2 : std::abs(position - middle), 0, 1 << 14));
    }
    painter.setOpacity(shown.drawIntensity / 255.0);
    if (!target.isEmpty()) painter.drawImage(target, shown.layerImage(frame, target.width(), target.height()));
    painter.restore();
}

void kxMeter::renderOffsetMarker(QPainter& painter) {
    if (!isLayer(coronaLayer())) return;
    RenderData& shown = layer(coronaLayer());
    if (shown.drawIntensity <= 0 || !shown.hasContent()) return;
    const kxPixmap frame = shown.getFrame(0), image = shown.layerImage(frame, frame.width(), frame.height());
    const double modulated = std::clamp(value_ + valueOffset(), 0.0, 1.0);
    const int position =
        std::min(positionOf(inverted() ? 1 - modulated : modulated), along(size()) - along(image.size()));
    const QPoint centre = horizontal_ ? QPoint(position, height() / 2) : QPoint(width() / 2, position);
    painter.save();
    painter.setOpacity(shown.drawIntensity / 255.0);
    painter.drawImage(centre + shown.pixmapOffset - QPoint((image.width() - 1) / 2, (image.height() - 1) / 2), image);
    painter.restore();
}
