#include "resources/skin/Materials.h"

namespace skin {

void shade(QPainter& painter, const QPainterPath& shape, QRgb top, QRgb bottom) {
    const QRectF area = shape.boundingRect();
    QLinearGradient light(area.topLeft(), area.bottomLeft());
    light.setColorAt(0, QColor::fromRgba(top));
    light.setColorAt(1, QColor::fromRgba(bottom));
    painter.fillPath(shape, light);
}

void shadeDisc(QPainter& painter, QPointF centre, double radius, QRgb top, QRgb bottom) {
    QPainterPath disc;
    disc.addEllipse(centre, radius, radius);
    shade(painter, disc, top, bottom);
}

void box(QPainter& painter, const QRectF& area, const Material& material) {
    const auto rounded = [](const QRectF& rect, double radius) {
        QPainterPath path;
        path.addRoundedRect(rect, radius, radius);
        return path;
    };
    const double innerRadius = std::max(material.radius - 1, 0.0);
    const QPainterPath rim = rounded(area, material.radius);
    QPainterPath foot;
    foot.addRect(QRectF(area.bottomLeft() - QPointF(0, material.radius + 1), area.bottomRight()));
    painter.fillPath(rim, QColor::fromRgba(material.rimTop));
    shade(painter, rim & foot, material.rimTop, material.rimBottom);
    painter.fillPath(rounded(area.adjusted(1, 1, -1, -1), innerRadius), QColor::fromRgba(material.edge));
    shade(painter, rounded(area.adjusted(1, 2, -1, -1), innerRadius), material.top, material.bottom);
}

void well(QPainter& painter, const QRectF& inner) {
    Material square = display;
    square.radius = 1;
    box(painter, inner.adjusted(-1, -1, 1, 1), square);
}

void glow(QPainter& painter, QPointF centre, double radius, QColor colour) {
    QRadialGradient light(centre, radius);
    const double strength = colour.alphaF();
    for (const double distance : {0.0, 0.25, 0.5, 0.75, 1.0}) {
        colour.setAlphaF(strength * (1 - distance) * (1 - distance));
        light.setColorAt(distance, colour);
    }
    painter.fillRect(QRectF(centre, centre).adjusted(-radius, -radius, radius, radius), light);
}

void arrow(QPainter& painter, QPointF tip, double length, double angle, QRgb colour) {
    painter.save();
    painter.translate(tip);
    painter.rotate(angle);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor::fromRgba(colour));
    painter.drawPolygon(QPolygonF({{0, 0}, {-length, -length}, {length, -length}}));
    painter.restore();
}

void caption(QPainter& painter, const QRectF& area, const QString& text, QRgb colour) {
    QFont font("Liberation Sans");
    font.setPixelSize(11);
    painter.setFont(font);
    painter.setPen(QColor(colour));
    painter.drawText(area, Qt::AlignCenter, text);
}

void stroke(QPainter& painter, const QPainterPath& path, double width, QRgb colour, Qt::PenCapStyle cap) {
    painter.strokePath(path, QPen(QColor::fromRgba(colour), width, Qt::SolidLine, cap, Qt::MiterJoin));
}

}  // namespace skin
