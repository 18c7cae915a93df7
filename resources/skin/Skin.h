// The editor's pictures: which there are, how large, and what draws them.
#pragma once

#include <QImage>
#include <QString>
#include <span>

#include "resources/skin/Materials.h"

namespace skin {

enum State { Off, On, Stored, Unusable };

// What a draw function paints on: a single picture or one frame of a sequence.
struct Canvas : QPainter {
    Canvas(QImage* image, QRectF area, State state, int frame, int last)
        : QPainter(image), area(area), state(state), frame(frame), last(last) {}

    const QRectF area;
    const State state;
    const int frame, last;

    double value() const { return double(frame) / last; }  // of a control whose frames run from 0 to 1
};

enum Coverage {
    Opaque,  // lets nothing through
    Shaped,  // soft edges on whatever lies beneath
    Cut      // every pixel solid or empty: the displays copy single columns
};

// Columns and rows that keep their size when a picture is stretched; those between them are repeated and must all look
// the same. -1: never stretched that way.
struct Borders {
    int left = -1, top = -1, right = -1, bottom = -1;
};

struct Picture {
    const char* name;  // of a sequence the first, whose zeros are the counter
    int frames;        // 1: a single picture
    int width, height;
    Coverage coverage;
    void (*draw)(Canvas&);
    State state = Off;
    Borders borders{};

    QString fileName(int frame) const;
    QImage render(int frame) const;
};

std::span<const Picture> pictures();        // below ":/png/": the product's skin
std::span<const Picture> familyPictures();  // below ":/png/": dialogs shared with the product's family
std::span<const Picture> pointers();        // below ":/ui/png/Mousepointer/"

}  // namespace skin
