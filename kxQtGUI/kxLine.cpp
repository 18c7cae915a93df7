#include "kxQtGUI/kxLine.h"

#include <QPainter>
#include <algorithm>

kxLine::kxLine(QWidget* parent) : kxFrame(parent) {
    line_.connectStyle = Peak;
    line_.left = line_.middle = line_.right = Qt::black;
}

void kxLine::renderLayers(QPainter& painter) {
    paintLayers(painter, 0, 2);
    drawLine(painter, layer(1), points_, 3);
}

void kxLine::drawLine(QPainter& painter, RenderData& shown, const QPointF* points, int count) {
    if (shown.drawIntensity <= 0 || size().isEmpty()) return;
    const RenderData& area = layer(1);
    const auto fillEnd = [](int length, int offset, int shrink, double share) {
        return static_cast<int>((length - 1 - offset - shrink) * share + offset);
    };
    LineDescription line = line_;
    line.fillColumn = fillEnd(width(), area.pixmapOffset.x(), area.bumpShrink.width(), x0());
    line.fillRow = fillEnd(height(), area.pixmapOffset.y(), area.bumpShrink.height(), y0());
    QImage drawn(size(), QImage::Format_ARGB32_Premultiplied);
    kxPixmap::drawPolyline(drawn, line, points, count);

    QPoint place;
    kxPixmap image = shown.placedImage(drawn, place);
    const double value = area.isSequence() ? double(position()) / (area.frameCount() - 1) : 0.5;
    shown.addText(image, formatValueText(shown.text, value, this), place);
    shown.compose(painter, image, place);
}

void kxLineUser::setHandleLayer(int layer) {
    change(handleLayer_, std::clamp(layer, 1, layerCount));
}

void kxLineUser::setHandleColorIntensity(int intensity) {
    change(handleColorIntensity_, std::clamp(intensity, 0, 256));
}

QRect kxLineUser::handleRect(double x, double y, const QImage& image) {
    const QSize size = image.isNull() ? QSize(4, 4) : image.size();
    return {QPoint(int(x - size.width() * 0.5 + 0.5), int(y - size.height() * 0.5 + 0.5)), size};
}

void kxLineUser::drawHandle(QPainter& painter, const QRect& area, const QImage& image) {
    painter.drawImage(area,
                      handleColorIntensity_ > 0 ? kxPixmap::tinted(image, handleColor_, handleColorIntensity_) : image);
}
