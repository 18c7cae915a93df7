// How a skin image fills a widget of another size.
#pragma once

#include <QMargins>
#include <QPainter>
#include <QRect>

// Draws the image into the painter's area (0, 0, width, height). The columns and rows of `stretch` are repeated as
// often as they fit; the rest stays at the edges. A rectangle without columns or rows keeps the image's size that way.
// Where the area is too short for the fixed parts: clip mode 0 cuts before the far edge, 1 shares the loss, 2 cuts
// before the near edge. Clip mode 3 scales smoothly between the borders instead.
void drawNineSlice(QPainter& painter, int width, int height, const QImage& image, QRect stretch, QMargins borders,
                   int clipMode);
