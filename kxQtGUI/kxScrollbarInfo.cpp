#include "kxQtGUI/kxScrollbarInfo.h"

#include <QPainter>

#include "kxQtGUI/ChildPainter.h"

void kxStyleInfo::drawBackground(QPainter& painter, const QWidget* part, const QRect& area) const {
    owner_->ensureCache();
    painter.drawImage(area.topLeft(), owner_->cache(),
                      QRect(part->mapTo(owner_->widget(), area.topLeft()), area.size()));
}

kxScrollbarInfo::kxScrollbarInfo(ChildPainter* owner) : kxStyleInfo(owner) {
    scrollBarLayers.fill(RenderData(owner));
}

void kxScrollbarInfo::drawPart(QPainter& painter, int number, const QRect& area, bool horizontal) {
    RenderData& layer = scrollBarLayers[number + (horizontal ? Horizontal : 0)];
    const kxPixmap image = layer.layerImage(layer.getFrame(0), area.width(), area.height());
    const QPoint offset = alignedOffset(image.size(), area.size(), layer.pixmapAlignment) + layer.pixmapOffset;
    layer.compose(painter, image, area.topLeft() + offset);
}

void kxScrollbarInfo::drawSubLine(QPainter& painter, const QRect& area, bool pressed, bool horizontal) {
    drawPart(painter, ButtonFrame, area, horizontal);
    drawPart(painter, pressed ? PressedUp : Up, area, horizontal);
}

void kxScrollbarInfo::drawAddLine(QPainter& painter, const QRect& area, bool pressed, bool horizontal) {
    drawPart(painter, ButtonFrame, area, horizontal);
    drawPart(painter, pressed ? PressedDown : Down, area, horizontal);
}

void kxScrollbarInfo::drawSlider(QPainter& painter, const QRect& area, bool pressed, bool horizontal) {
    const int layer = pressed ? PressedSlider : Slider;
    if (handleDrawMode != 1) {
        drawPart(painter, layer, area, horizontal);
        return;
    }
    painter.save();
    painter.setClipRect(area);
    drawPart(painter, layer, owner_->widget()->rect(), horizontal);
    painter.restore();
}

void kxScrollbarInfo::drawGroove(QPainter& painter, const QRect& area, bool horizontal) {
    drawPart(painter, SliderFrame, area, horizontal);
}
