// Skin images and what is made of them.
#pragma once

#include <QColor>
#include <QImage>
#include <QPointF>
#include <QString>

struct LineDescription {
    enum Style { Flat, Round, Peak };
    enum Fill { TowardsRow = 1, TowardsColumn = 2, Ring = 256 };  // bits; a ring joins the last point to the first

    double thickness = 1;  // half the stroke's width in pixels
    bool keepTarget = false;
    int startStyle = Flat, endStyle = Flat, connectStyle = Flat;
    int fill = 0;
    int fillColumn = 0, fillRow = 0;  // where the fill ends
    QColor left, right, middle;       // across the stroke, seen along it; the fill has the middle colour
};

// A 32-bit premultiplied image; copies share their pixels. Intensities run 0..256. User-interface thread only.
class kxPixmap : public QImage {
public:
    kxPixmap() = default;
    kxPixmap(const QImage& image) : QImage(image) {}
    explicit kxPixmap(const QString& name);  // the embedded picture ":/" + name; null when there is none

    static kxPixmap tinted(const QImage& source, const QColor& colour, int intensity);
    // The colour runs from one edge to the other in the direction of the angle: 0 to the right, 90 degrees down.
    static kxPixmap gradientTinted(const QImage& source, const QColor& from, const QColor& to, double angle,
                                   int intensity);
    static kxPixmap faded(const QImage& source, int intensity);
    // White where the source is light and black where it is dark, the more opaque the farther from mid-grey.
    static kxPixmap luminanceOverlay(const QImage& source, int intensity);
    // Larger than the source by twice the radius each way.
    static kxPixmap shadow(const QImage& source, int radius, int intensity, const QColor& colour);

    // Anti-aliased; overlapping pieces keep the larger coverage. Points that aren't finite draw nothing.
    static void drawPolyline(QImage& target, const LineDescription& line, const QPointF* points, int count);
    // Keeps what lies between the rays from the centre through a and through b, clockwise on screen.
    static void clearOutsideWedge(QImage& target, QPointF centre, QPointF a, QPointF b);
};
