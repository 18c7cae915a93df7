// Keys, switches and the symbols on them.
#include "resources/skin/Drawings.h"

namespace skin {

void infoSign(QPainter& painter, const QRectF& area, bool on) {
    const QPointF centre = area.center();
    const double radius = std::min(area.height(), 13.0) / 2;
    shadeDisc(painter, centre, radius, 0xff0b0d0f, 0xff3a4046);
    shadeDisc(painter, centre, radius - 0.9, on ? 0xff8ed2ff : 0xff4a5157, on ? blue : 0xff343a3f);
    // The letter stands on whole pixels: two wide where the middle lies between two columns, else one.
    const bool large = radius > 6;
    const double width = large ? 2 : 1, left = centre.x() - width / 2, middle = centre.y();
    const QColor letter = on ? 0xff0c1116 : 0xffffffff;
    painter.fillRect(QRectF(left, middle - (large ? 4 : 3.5), width, width), letter);
    painter.fillRect(QRectF(left, middle - (large ? 1 : 1.5), width, 5), letter);
}

namespace {

QRgb keySymbol(const Canvas& canvas) {
    return canvas.state == On ? blue : ink;
}

// A key of the row below a wave display: neighbours share a rim.
QRgb fileKey(Canvas& canvas) {
    Material material = canvas.state == On ? pressedKey : darkKey;
    material.radius = 0;
    material.rimBottom = material.rimTop;
    if (canvas.state == Unusable) material.edge = material.top = material.bottom = 0xff23272b;
    box(canvas, canvas.area, material);
    return canvas.state == On ? blue : canvas.state == Unusable ? 0xff50565c : silver;
}

void cross(Canvas& canvas, double reach, QRgb colour) {
    const QPointF centre = canvas.area.center();
    QPainterPath path(centre + QPointF(-reach, -reach));
    path.lineTo(centre + QPointF(reach, reach));
    path.moveTo(centre + QPointF(reach, -reach));
    path.lineTo(centre + QPointF(-reach, reach));
    stroke(canvas, path, 1.8, colour);
}

void previous(Canvas& canvas, double length, QRgb colour) {
    arrow(canvas, canvas.area.center() - QPointF(length / 2, 0), length, 90, colour);
}

void next(Canvas& canvas, double length, QRgb colour) {
    arrow(canvas, canvas.area.center() + QPointF(length / 2, 0), length, -90, colour);
}

}  // namespace

void key(Canvas& canvas) {
    box(canvas, canvas.area, canvas.state == On ? pressedKey : lightKey);
}

void wrenchKey(Canvas& canvas) {
    key(canvas);
    QPainterPath jaw, gap, shaft;
    jaw.addEllipse(QPointF(0, -4.6), 3.9, 3.9);
    gap.addRect(-1.4, -9, 2.8, 5);
    shaft.addRoundedRect(-1.5, -3, 3, 11, 1.5, 1.5);
    canvas.translate(canvas.area.center());
    canvas.rotate(45);
    canvas.fillPath((jaw - gap) | shaft, QColor(keySymbol(canvas)));
}

void previousKey(Canvas& canvas) {
    key(canvas);
    previous(canvas, 4.5, keySymbol(canvas));
}

void nextKey(Canvas& canvas) {
    key(canvas);
    next(canvas, 4.5, keySymbol(canvas));
}

void randomKey(Canvas& canvas) {
    key(canvas);
    const QRgb colour = keySymbol(canvas);
    QPainterPath die;
    die.addRoundedRect(9, 6, 11, 11, 2.2, 2.2);
    for (const QPointF& pip :
         {QPointF(11.8, 8.8), QPointF(17.2, 8.8), QPointF(14.5, 11.5), QPointF(11.8, 14.2), QPointF(17.2, 14.2)})
        die.addEllipse(pip, 1.05, 1.05);
    canvas.fillPath(die, QColor(colour));
    caption(canvas, canvas.area.adjusted(23, 0, -4, 0), "Random", colour);
}

void cornerKey(Canvas& canvas) {
    if (canvas.state == Off) return key(canvas);
    box(canvas, canvas.area, pressedKey);
    QPainterPath ring;
    ring.addRoundedRect(canvas.area.adjusted(2, 2, -2, -2), 2, 2);
    stroke(canvas, ring, 1, canvas.state == On ? orange : blue);
}

void dialogKey(Canvas& canvas) {
    box(canvas, canvas.area, canvas.state == On ? lightKey : darkKey);
}

void closeKey(Canvas& canvas) {
    box(canvas, canvas.area.adjusted(1, 1, -1, -1), canvas.state == On ? pressedKey : darkKey);
    cross(canvas, 3.5, canvas.state == On ? blue : silver);
}

void folderFileKey(Canvas& canvas) {
    const QColor colour = fileKey(canvas);
    QPainterPath folder;
    folder.addPolygon(QPolygonF({{3, 4}, {6.5, 4}, {7.5, 5}, {13, 5}, {13, 11}, {3, 11}, {3, 4}}));
    folder.addRect(4, 6, 8, 0.8);
    canvas.fillPath(folder, colour);
}

void crossFileKey(Canvas& canvas) {
    cross(canvas, 2.5, fileKey(canvas));
}

void previousFileKey(Canvas& canvas) {
    previous(canvas, 4, fileKey(canvas));
}

void nextFileKey(Canvas& canvas) {
    next(canvas, 4, fileKey(canvas));
}

void info(Canvas& canvas) {
    infoSign(canvas, canvas.area, canvas.state == On);
}

void lamp(Canvas& canvas) {
    // The knobs of the morph page cover the lowest two rows of the large one.
    const QRectF frame = canvas.area.height() > 11 ? canvas.area.adjusted(1, 0, -1, -2) : canvas.area;
    box(canvas, frame, darkKey);
    const QRectF glass = canvas.area.height() > 11 ? frame.adjusted(4, 4, -4, -4) : frame.adjusted(4, 3, -4, -3);
    QPainterPath light;
    light.addRoundedRect(glass, 1, 1);
    if (canvas.state == On) {
        glow(canvas, glass.center(), 7, blue);
        shade(canvas, light, 0xffc4e7ff, blue);
    } else {
        shade(canvas, light, 0xff0a0c0e, 0xff1a1e22);
    }
}

void assignFrame(Canvas& canvas) {
    QPainterPath frame;
    frame.addRoundedRect(canvas.area.adjusted(0.5, 0.5, -0.5, -0.5), 2, 2);
    canvas.fillPath(frame, QColor(0xff3a1012));
    stroke(canvas, frame, 1, red);
}

}  // namespace skin
