// The few materials that every picture is made of, and the strokes that are drawn on them.
// Light comes from above; sizes are in pixels of the finished picture.
#pragma once

#include <QPainter>
#include <QPainterPath>

namespace skin {

constexpr QRgb blue = 0xff52b8ff;    // values, text on displays, whatever is switched on
constexpr QRgb orange = 0xffff9500;  // modulation
constexpr QRgb red = 0xffeb202a;     // limits, assigning
constexpr QRgb silver = 0xffc4cad0;  // symbols on dark surfaces
constexpr QRgb faint = 0xff858c93;   // hints and scales on dark surfaces
constexpr QRgb ink = 0xff3c4146;     // symbols on light surfaces
constexpr QRgb hostColours[] = {red, 0xff3d8bff, 0xff35c94a, 0xffffd21f};  // mark what a host is automating
constexpr QRgb ground = 0xff111316;                                        // what shows between the panels

// A surface with a rim of one pixel, a lit (or shaded) upper edge of one pixel, and a body.
struct Material {
    double radius;
    QRgb rimTop, rimBottom, edge, top, bottom;
};

constexpr Material panel{3, 0xff0b0d0f, 0xff0b0d0f, 0xff454b51, 0xff2b2f33, 0xff24272b};
constexpr Material idlePanel{3, 0xff0b0d0f, 0xff0b0d0f, 0xff2d3135, 0xff1e2124, 0xff1b1d20};
constexpr Material flatPanel{3, 0xff0b0d0f, 0xff0b0d0f, 0xff454b51, 0xff272a2e, 0xff272a2e};
constexpr Material inset{2, 0xff16181b, 0xff3a3f45, 0xff1a1d20, 0xff1f2225, 0xff212427};
constexpr Material titleBar{3, 0xff0b0d0f, 0xff0b0d0f, 0xffe2e6ea, 0xffd0d5da, 0xffc0c6cb};
constexpr Material lightKey{3, 0xff0b0d0f, 0xff08090b, 0xfff0f3f6, 0xffdde1e5, 0xffc4cad0};
constexpr Material pressedKey{3, 0xff08090b, 0xff41474d, 0xff06080a, 0xff0e1318, 0xff151c23};
constexpr Material darkKey{3, 0xff0b0d0f, 0xff08090b, 0xff646b72, 0xff434950, 0xff32373c};
constexpr Material display{2, 0xff060708, 0xff434950, 0xff06080a, 0xff0d1217, 0xff0d1217};

void box(QPainter&, const QRectF&, const Material&);

// A display let into a panel; `inner` is what the widget on top of it covers.
void well(QPainter&, const QRectF& inner);

// A filled shape that changes colour from its top to its bottom.
void shade(QPainter&, const QPainterPath&, QRgb top, QRgb bottom);
void shadeDisc(QPainter&, QPointF centre, double radius, QRgb top, QRgb bottom);

// Light that fades away from its centre.
void glow(QPainter&, QPointF centre, double radius, QColor);

// A triangle; `angle` turns it clockwise from pointing down.
void arrow(QPainter&, QPointF tip, double length, double angle, QRgb);

void caption(QPainter&, const QRectF&, const QString& text, QRgb);

void stroke(QPainter&, const QPainterPath&, double width, QRgb, Qt::PenCapStyle = Qt::RoundCap);

}  // namespace skin
