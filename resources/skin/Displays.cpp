// Displays, what moves on them, and the mouse pointers of the morph field.
#include "resources/skin/Drawings.h"

namespace skin {
namespace {

QRgb mix(QRgb from, QRgb to, double share) {
    const auto channel = [share](int a, int b) { return int(a + (b - a) * share + 0.5); };
    return qRgb(channel(qRed(from), qRed(to)), channel(qGreen(from), qGreen(to)), channel(qBlue(from), qBlue(to)));
}

void pixel(Canvas& canvas, int x, int y, QRgb colour) {
    canvas.fillRect(QRect(x, y, 1, 1), QColor(colour));
}

// Two neighbouring columns, the second darker, that give a row of bars its fine grain.
void barColumns(Canvas& canvas, int column, QRgb foot, QRgb head) {
    const int height = int(canvas.area.height());
    for (int y = 0; y < height; ++y) {
        const QRgb colour = mix(head, foot, double(y) / height);
        pixel(canvas, column, y, colour);
        pixel(canvas, column + 1, y, mix(colour, 0xff0d1217, 0.3));
    }
}

void bars(Canvas& canvas, int lower, int upper) {
    barColumns(canvas, lower, 0xff2a80c0, 0xffa9e0ff);
    barColumns(canvas, upper, 0xff3d5468, 0xff8fa9bd);
}

// Strips of every length, centred on the middle row, at column `end` - length; then the three markers.
void waveStrips(Canvas& canvas, int end) {
    const int height = int(canvas.area.height());
    for (int length = 1; length <= height; ++length) {
        const int last = height - (height - length) / 2;
        for (int y = last - length; y < last; ++y)
            pixel(canvas, end - length, y, mix(0xff2a80c0, 0xffa9e0ff, std::abs(2.0 * y + 1 - height) / height));
    }
    const auto marker = [&](int column, QRgb colour) {
        canvas.fillRect(QRect(column, 8, 1, height - 16), QColor(colour));
    };
    marker(986, 0xffffffff);
    marker(989, orange);
    marker(993, orange);
}

void outlined(Canvas& canvas, const QPolygonF& shape) {
    canvas.setPen(QPen(Qt::black, 1, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    canvas.setBrush(Qt::white);
    canvas.drawPolygon(shape);
}

// What tells a menu from a plain display: a small mark in the corner, out of the text's way.
void menuCorner(Canvas& canvas, double margin) {
    const QPointF corner = canvas.area.bottomRight() - QPointF(margin, margin);
    canvas.setPen(Qt::NoPen);
    canvas.setBrush(QColor(0xff3f86b8));
    canvas.drawPolygon(QPolygonF({corner, corner - QPointF(4, 0), corner - QPointF(0, 4)}));
}

}  // namespace

// Leaves its last row free: its widget in the header is one row higher than the menus beside it.
void valueDisplay(Canvas& canvas) {
    box(canvas, canvas.area.adjusted(0, 0, 0, -1), display);
}

void menuDisplay(Canvas& canvas) {
    box(canvas, canvas.area, display);
    menuCorner(canvas, 3);
}

void waveName(Canvas& canvas) {
    Material square = display;
    square.radius = 0;
    square.rimBottom = square.rimTop;
    box(canvas, canvas.area, square);
    menuCorner(canvas, 2);
}

void moduleSheet(Canvas& canvas) {
    bars(canvas, 174, 348);
    waveStrips(canvas, 910);
}

void waveSheet(Canvas& canvas) {
    waveStrips(canvas, 925);
}

void mainSheet(Canvas& canvas) {
    bars(canvas, 28, 56);
}

void envelopeHandle(Canvas& canvas) {
    shadeDisc(canvas, canvas.area.center(), 3.3, 0xff00bfff, 0xff00bfff);
}

void envelopeRing(Canvas& canvas) {
    if (canvas.frame == 0) return;  // stands for no colour
    QPainterPath ring;
    ring.addEllipse(canvas.area.center(), 4.6, 4.6);
    stroke(canvas, ring, 1.5, hostColours[canvas.frame - 1]);
}

void morphMarker(Canvas& canvas) {
    const QPointF centre = canvas.area.center();
    glow(canvas, centre, 8 + 4 * canvas.value(), QColor(blue));
    QPainterPath ring;
    ring.addEllipse(centre, 6.5 + 3 * canvas.value(), 6.5 + 3 * canvas.value());
    canvas.setOpacity(1 - 0.7 * canvas.value());
    stroke(canvas, ring, 1.2, blue);
    canvas.setOpacity(1);
    shadeDisc(canvas, centre, 4, 0xffffffff, 0xffa9dcff);
}

void empty(Canvas&) {}

void arrowPointer(Canvas& canvas) {
    outlined(canvas, {{{4.5, 4.5}, {4.5, 18}, {7.7, 15}, {9.9, 20}, {12.2, 19}, {10, 14.2}, {14.4, 14.2}}});
}

void upDownPointer(Canvas& canvas) {
    outlined(canvas, {{{8.5, 1}, {13, 6}, {10, 6}, {10, 11}, {13, 11}, {8.5, 16}, {4, 11}, {7, 11}, {7, 6}, {4, 6}}});
}

}  // namespace skin
