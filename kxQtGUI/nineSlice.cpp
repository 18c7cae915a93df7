#include "kxQtGUI/nineSlice.h"

#include <algorithm>
#include <vector>

namespace {

struct Copy {  // one run of columns or rows
    int target, source, length;
};

// The inclusive range first..last repeats between the fixed parts; the far part begins with the range's last one.
std::vector<Copy> repeated(int first, int last, int imageSize, int size) {
    std::vector<Copy> copies{{0, 0, first}};
    const int end = size - (imageSize - last);
    int position = first;
    while (position < end) {
        const int length = std::min(last - first + 1, end - position);
        copies.push_back({position, first, length});
        position += length;
    }
    copies.push_back({position, last, size - position});
    return copies;
}

std::vector<Copy> cut(int first, int last, int imageSize, int size, int clipMode) {
    const int far = imageSize - last;
    switch (clipMode) {
        case 0: {
            const int near = std::min(first, size);
            return {{0, 0, near}, {near, last, size - near}};
        }
        case 1: {
            const int near = first * size / (imageSize - (last - first + 1));
            return {{0, 0, near}, {near, imageSize - (size - near), size - near}};
        }
        case 2:
            if (far < size) return {{0, first - (size - far), size - far}, {size - far, imageSize - far, far}};
            return {{0, imageSize - size, size}};
        default: return {};
    }
}

// Near border, middle and far border of a target scaled from those of an image.
struct Stretch {
    int target, length, source, sourceLength;
};
std::vector<Stretch> stretched(int near, int far, int imageSize, int size) {
    return {{0, near, 0, near},
            {near, size - near - far, near, imageSize - near - far},
            {size - far, far, imageSize - far, far}};
}

}  // namespace

void drawNineSlice(QPainter& painter, int width, int height, const QImage& image, QRect stretch, QMargins borders,
                   int clipMode) {
    const bool wide = stretch.width() > 0, high = stretch.height() > 0;
    if (!wide && !high) {
        painter.drawImage(0, 0, image);
        return;
    }
    if (clipMode == 3) {
        painter.save();
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        for (const Stretch& row : stretched(borders.top(), borders.bottom(), image.height(), height))
            for (const Stretch& column : stretched(borders.left(), borders.right(), image.width(), width))
                if (std::min({row.length, row.sourceLength, column.length, column.sourceLength}) > 0)
                    painter.drawImage(QRect(column.target, row.target, column.length, row.length), image,
                                      QRect(column.source, row.source, column.sourceLength, row.sourceLength));
        painter.restore();
        return;
    }

    const auto copies = [=](bool stretches, int first, int last, int imageSize, int size) -> std::vector<Copy> {
        if (!stretches) return {{0, 0, imageSize}};
        const bool fits = size >= imageSize + first - last - 1;
        return (wide && high) || fits ? repeated(first, last, imageSize, size)
                                      : cut(first, last, imageSize, size, clipMode);
    };
    // First as wide as asked for, then as high.
    QImage widened(width, image.height(), QImage::Format_ARGB32_Premultiplied);
    widened.fill(0);
    QPainter widening(&widened);
    for (const Copy& part : copies(wide, stretch.left(), stretch.right(), image.width(), width))
        if (part.length > 0) widening.drawImage(part.target, 0, image, part.source, 0, part.length, image.height());
    widening.end();
    for (const Copy& part : copies(high, stretch.top(), stretch.bottom(), image.height(), height))
        if (part.length > 0) painter.drawImage(0, part.target, widened, 0, part.source, width, part.length);
}
