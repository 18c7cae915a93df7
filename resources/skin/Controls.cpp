// Knobs, faders and their lights.
#include <QtMath>

#include "resources/skin/Drawings.h"

namespace skin {
namespace {

// Angles run clockwise from straight down, as the knobs count them.
constexpr double firstAngle = 35, lastAngle = 325;

QPointF around(QPointF centre, double radius, double angle) {
    const double turn = qDegreesToRadians(angle);
    return centre + QPointF(-std::sin(turn), std::cos(turn)) * radius;
}

void arc(Canvas& canvas, QPointF centre, double radius, double width, double from, double to, QRgb colour) {
    QPainterPath path;
    const QRectF circle(centre.x() - radius, centre.y() - radius, 2 * radius, 2 * radius);
    path.arcMoveTo(circle, 270 - from);
    path.arcTo(circle, 270 - from, from - to);
    stroke(canvas, path, width, colour, Qt::FlatCap);
}

// A turned cap in a hollow of the panel: the hollow's lower lip and the cap's upper flank catch the light.
void cap(Canvas& canvas, QPointF centre, double radius) {
    shadeDisc(canvas, centre, radius, 0xff08090b, 0xff3b4147);
    shadeDisc(canvas, centre, radius - 0.9, 0xff08090b, 0xff08090b);
    shadeDisc(canvas, centre, radius - 1.6, 0xff8a9299, 0xff23272b);
    shadeDisc(canvas, centre, radius - 2.5, 0xff4e555c, 0xff2c3136);
    shadeDisc(canvas, centre, radius - 4.2, 0xff3a4046, 0xff3f454c);
}

void pointer(Canvas& canvas, QPointF centre, double from, double to, double angle) {
    QPainterPath line(around(centre, from, angle));
    line.lineTo(around(centre, to, angle));
    stroke(canvas, line, 2, 0xfff2f5f7);
}

// A knob with its value as an arc of light around it, from `start` to the pointer.
void litKnob(Canvas& canvas, QPointF centre, double radius, double first, double last, double start) {
    const double angle = first + (last - first) * canvas.value();
    const double track = radius - 1.1;
    arc(canvas, centre, track, 2.2, first, last, 0xff0c0f12);
    arc(canvas, centre, track, 1.8, std::min(start, angle), std::max(start, angle), blue);
    cap(canvas, centre, radius - 3);
    pointer(canvas, centre, radius * 0.3, radius - 6.5, angle);
}

void led(Canvas& canvas, QRgb colour) {
    const QPointF centre = canvas.area.center();
    const double radius = canvas.area.width() / 2;
    shadeDisc(canvas, centre, radius, 0xff060708, 0xff434950);
    shadeDisc(canvas, centre, radius - 0.8, QColor(colour).lighter(125).rgb(), colour);
}

void trough(Canvas& canvas, int top) {
    canvas.fillRect(canvas.area, QColor(panel.bottom));
    well(canvas, QRectF(2, top, 45, 8));
}

// The light in a fader's groove from column `from` up to column `to`, brightest where the value is.
void bar(Canvas& canvas, int from, int to, int value) {
    QPainterPath light;
    light.addRect(from, 1, to - from, 6);
    shade(canvas, light, 0xff4a9fdc, 0xff24618f);
    canvas.fillRect(QRect(value, 0, 1, 8), QColor(Qt::white));
}

}  // namespace

void smallKnob(Canvas& canvas) {
    const QPointF centre(16.5, 16.5);
    cap(canvas, centre, 13);
    pointer(canvas, centre, 4, 9.2, firstAngle + (lastAngle - firstAngle) * canvas.value());
}

void largeKnob(Canvas& canvas) {
    litKnob(canvas, {21.5, 21.5}, 17, firstAngle, lastAngle, firstAngle);
}

void twoSidedKnob(Canvas& canvas) {
    litKnob(canvas, {21.5, 21.5}, 17, firstAngle, lastAngle, 180);
}

void setupKnob(Canvas& canvas) {
    litKnob(canvas, {35.5, 32.5}, 22, 30, 330, 30);
}

void setupKnobPlate(Canvas& canvas) {
    constexpr int semitones = 24;
    for (int i = 0; i <= semitones; ++i) {
        const double angle = 30 + 300.0 * i / semitones;
        QPainterPath tick(around({27.5, 25.5}, 23, angle));
        tick.lineTo(around({27.5, 25.5}, i % 12 ? 24 : 25.2, angle));
        stroke(canvas, tick, 0.8, i % 12 ? 0xff6b7278 : silver, Qt::FlatCap);
    }
}

void smallCorona(Canvas& canvas) {
    arc(canvas, {15.5, 16.5}, 14.4, 1.5, 0, 360, orange);
}

void largeCorona(Canvas& canvas) {
    arc(canvas, {21.5, 21.5}, 18.4, 1.6, 0, 360, orange);
}

void fader(Canvas& canvas) {
    if (canvas.frame > 0) bar(canvas, 0, canvas.frame, canvas.frame - 1);
}

void twoSidedFader(Canvas& canvas) {
    constexpr int middle = 22;
    bar(canvas, std::min(canvas.frame, middle), std::max(canvas.frame, middle) + 1, canvas.frame);
}

void faderMark(Canvas& canvas) {
    arrow(canvas, {2.5, 5}, 2.5, 0, orange);
}

void faderTrough(Canvas& canvas) {
    trough(canvas, 2);
}

void modulePanelTrough(Canvas& canvas) {
    trough(canvas, 3);
}

void automationLed(Canvas& canvas) {
    led(canvas, hostColours[canvas.frame]);
}

void automationFrame(Canvas& canvas) {
    QPainterPath frame;
    frame.addRect(canvas.area);
    frame.addRect(canvas.area.adjusted(2, 2, -2, -2));
    canvas.fillPath(frame, QColor(hostColours[canvas.frame]));
}

void limiterLed(Canvas& canvas) {
    if (canvas.state == On) glow(canvas, canvas.area.center(), 5.5, red);
    const QPointF centre = canvas.area.center();
    shadeDisc(canvas, centre, 4.2, 0xff060708, 0xff4a5057);
    if (canvas.state == On)
        shadeDisc(canvas, centre, 3.3, 0xffff7a6e, red);
    else
        shadeDisc(canvas, centre, 3.3, 0xff4a1c1e, 0xff331315);
}

}  // namespace skin
