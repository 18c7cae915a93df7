// The grounds on which the controls lie.
#include <cmath>

#include "resources/skin/Drawings.h"

namespace skin {
namespace {

constexpr int titleHeight = 19;
constexpr QRgb gridLine = 0xff182027;

struct Section {
    int left, right, top, bottom;  // first and last column and row
};

void cover(Canvas& canvas) {
    canvas.fillRect(canvas.area, QColor(ground));
}

QRectF area(const Section& section) {
    return QRectF(QPointF(section.left, section.top), QPointF(section.right + 1, section.bottom + 1));
}

void title(Canvas& canvas, const Section& section) {
    QRectF bar = area(section);
    bar.setHeight(titleHeight);
    box(canvas, bar, titleBar);
}

void plain(Canvas& canvas, const Section& section) {
    box(canvas, area(section), panel);
}

void titled(Canvas& canvas, const Section& section) {
    plain(canvas, section);
    title(canvas, section);
}

// Fine lines that divide a display into equal parts.
void grid(Canvas& canvas, const QRectF& display, int columns, int rows) {
    const QColor line(gridLine);
    for (int i = 1; i < columns; ++i)
        canvas.fillRect(QRectF(display.left() + int(display.width() * i / columns), display.top(), 1, display.height()),
                        line);
    for (int i = 1; i < rows; ++i)
        canvas.fillRect(QRectF(display.left(), display.top() + int(display.height() * i / rows), display.width(), 1),
                        line);
}

void gridded(Canvas& canvas, const QRectF& display, int columns, int rows) {
    well(canvas, display);
    grid(canvas, display, columns, rows);
}

// The sound's partials: ten octaves from 20 Hz on, with a scale below them.
void spectrum(Canvas& canvas, const QRectF& display) {
    gridded(canvas, display, 1, 6);
    for (const auto& [hertz, text] : {std::pair(100, "100 Hz"), {1000, "1 k"}, {10000, "10 k"}}) {
        const double x = display.left() + int(display.width() * std::log2(hertz / 20.0) / 10);
        canvas.fillRect(QRectF(x, display.top(), 1, display.height()), QColor(gridLine));
        caption(canvas, QRectF(x - 30, display.bottom() + 6, 61, 16), text, silver);
    }
}

// The field between the four stored sounds, each of which sheds a little light from its corner.
void morphField(Canvas& canvas, const QRectF& field) {
    well(canvas, field);
    canvas.save();
    canvas.setClipRect(field);
    QColor light(blue);
    light.setAlphaF(0.16);
    for (const QPointF& corner : {field.topLeft(), field.topRight(), field.bottomLeft(), field.bottomRight()})
        glow(canvas, corner, field.width() * 0.6, light);
    canvas.restore();
    grid(canvas, field, 4, 4);
}

// The product's name in capitals `height` pixels high, from the left end of its base line.
void wordmark(QPainter& painter, QPointF start, double height, QRgb colour) {
    const double h = height, w = height * 0.72, middle = h / 2;
    const struct {
        int letter;
        QVector<QPointF> points;
    } strokes[] = {
        {0, {{0, -h}, {w, -h}, {0, 0}, {w, 0}}},
        {1, {{w, -h}, {0, -h}, {0, 0}, {w, 0}}},
        {1, {{0, -middle}, {w * 0.85, -middle}}},
        {2, {{0, -h}, {0, 0}, {w, 0}}},
        {3, {{0, -h}, {0, 0}}},
        {3, {{w, -h}, {0, -middle}, {w, 0}}},
    };
    for (const auto& [letter, points] : strokes) {
        QPainterPath path;
        path.addPolygon(QPolygonF(points).translated(start + QPointF((w + height * 0.55) * letter, 0)));
        stroke(painter, path, height * 0.14, colour, Qt::SquareCap);
    }
}

}  // namespace

void logo(Canvas& canvas) {
    const double height = canvas.area.height() * 0.5;
    wordmark(canvas, {canvas.area.width() * 0.12, canvas.area.height() * 0.75}, height, silver);
}

void header(Canvas& canvas) {
    QPainterPath all;
    all.addRect(canvas.area);
    shade(canvas, all, 0xff2f3338, 0xff1d2023);
    canvas.fillRect(QRectF(0, 0, canvas.area.width(), 1), QColor(0xff4a5056));
    canvas.fillRect(canvas.area.adjusted(0, 50, 0, 0), QColor(0xff0b0d0f));
    canvas.fillRect(QRectF(0, 5, 98, 46), QColor(ground));  // the page keys lie here
    box(canvas, QRectF(533, 9, 182, 31), inset);

    // The product's name behind a row of partials
    constexpr double levels[] = {1, 0.62, 0.8, 0.45, 0.55, 0.3, 0.38, 0.2};
    double x = 549;
    for (const double level : levels) {
        QPainterPath partial;
        partial.addRect(x, 32 - 15 * level, 2, 15 * level);
        shade(canvas, partial, 0xffa9e0ff, 0xff2a80c0);
        x += 4;
    }
    wordmark(canvas, {591, 31}, 13, 0xffe2e6ea);
    infoSign(canvas, QRectF(691, 19, 11, 11), false);
}

void morphPage(Canvas& canvas) {
    cover(canvas);
    for (const auto& [left, right] : {std::pair(6, 349), {354, 529}, {534, 669}, {674, 1072}, {1077, 1168}})
        titled(canvas, {left, right, 3, 114});
    titled(canvas, {6, 384, 119, 529});
    title(canvas, {6, 384, 452, 470});
    morphField(canvas, QRectF(64, 170, 264, 264));
    plain(canvas, {389, 1168, 119, 529});
    spectrum(canvas, QRectF(395, 125, 769, 372));
}

void editPage(Canvas& canvas) {
    cover(canvas);
    for (const auto& [top, bottom] : {std::pair(3, 70), {71, 217}, {218, 365}, {366, 433}})
        titled(canvas, {3, 168, top, bottom});
    for (const auto& [top, bottom] : {std::pair(3, 108), {109, 215}, {216, 321}, {322, 435}, {436, 531}})
        titled(canvas, {1007, 1171, top, bottom});
    for (const auto& [left, right] :
         {std::pair(3, 111), {113, 256}, {258, 402}, {404, 546}, {548, 694}, {696, 798}, {800, 901}, {903, 1004}})
        plain(canvas, {left, right, 435, 531});
    for (const int left : {115, 261, 407}) gridded(canvas, QRectF(left, 451, 138, 64), 1, 4);
    gridded(canvas, QRectF(550, 451, 141, 75), 1, 4);
}

void wavePage(Canvas& canvas) {
    cover(canvas);
    for (const auto& [left, right] : {std::pair(5, 293), {298, 588}, {593, 880}, {885, 1170}})
        titled(canvas, {left, right, 3, 324});
    caption(canvas, QRectF(0, 326, 1175, 24), "Heard through the module Double Wave, on the EDIT page", silver);
    well(canvas, QRectF(58, 207, 182, 78));
    well(canvas, QRectF(352, 207, 182, 78));
    well(canvas, QRectF(950, 211, 160, 47));
}

void emptyPage(Canvas& canvas) {
    cover(canvas);
}

void modulePanel(Canvas& canvas) {
    cover(canvas);
    box(canvas, canvas.area, canvas.state == On ? panel : idlePanel);
    canvas.fillRect(QRectF(1, 2, 163, 18), QColor(display.top));  // the title, which reaches the right edge
    canvas.fillRect(QRectF(1, 20, 163, 1), QColor(display.rimBottom));
    arrow(canvas, {158, 13}, 4, 0, blue);
    if (canvas.state == On)
        box(canvas, QRectF(2, 93, 161, 62), inset);
    else
        caption(canvas, QRectF(0, 60, 165, 20), "Choose a module", faint);
    well(canvas, QRectF(2, 162, 160, 47));
}

void wavePageHint(Canvas& canvas) {
    box(canvas, canvas.area, display);
    caption(canvas, canvas.area, "Edited on the\nWAVE page", blue);
}

void helpPanel(Canvas& canvas) {
    canvas.fillRect(canvas.area, QColor(0xff7c848b));
    canvas.fillRect(canvas.area.adjusted(1, 1, -1, -1), QColor(0xff2d2d2d));
}

void setupPanel(Canvas& canvas) {
    for (int i = 0; i < 10; ++i) {
        QPainterPath shadow;
        shadow.addRoundedRect(canvas.area.adjusted(i, i, -i, -i), 14 - i, 14 - i);
        canvas.fillPath(shadow, QColor(0, 0, 0, 12));
    }
    Material sheet = panel;
    sheet.radius = 6;
    const QRectF inner = canvas.area.adjusted(10, 8, -10, -12);
    box(canvas, inner, sheet);
    for (const int x : {148, 288, 411}) {
        canvas.fillRect(QRectF(x, 50, 1, 130), QColor(0xff16181b));
        canvas.fillRect(QRectF(x + 1, 50, 1, 130), QColor(0xff363b40));
    }
}

void dialogPanel(Canvas& canvas) {
    Material sheet = flatPanel;
    sheet.radius = 6;
    box(canvas, canvas.area, sheet);
}

}  // namespace skin
