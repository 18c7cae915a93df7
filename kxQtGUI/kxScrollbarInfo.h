// What a widget with scroll bars of its own look offers to the style.
#pragma once

#include <array>

#include "kxQtGUI/RenderData.h"

class QWidget;

class kxStyleInfo {
public:
    explicit kxStyleInfo(ChildPainter* owner) : owner_(owner) {}
    virtual ~kxStyleInfo() = default;
    // The piece of the owner's appearance below a rectangle of one of its parts.
    virtual void drawBackground(QPainter& painter, const QWidget* part, const QRect& area) const;

protected:
    ChildPainter* const owner_;
};

class kxScrollbarInfo : public kxStyleInfo {
public:
    // The layers of a vertical scroll bar; those of a horizontal one follow in the same order.
    enum Layer { SliderFrame, ButtonFrame, Down, Up, Slider, PressedDown, PressedUp, PressedSlider, Horizontal };

    explicit kxScrollbarInfo(ChildPainter* owner);

    virtual void drawSubLine(QPainter& painter, const QRect& area, bool pressed, bool horizontal);
    virtual void drawAddLine(QPainter& painter, const QRect& area, bool pressed, bool horizontal);
    virtual void drawSlider(QPainter& painter, const QRect& area, bool pressed, bool horizontal);
    virtual void drawGroove(QPainter& painter, const QRect& area, bool horizontal);

    std::array<RenderData, 2 * Horizontal> scrollBarLayers;
    int scrollBarWidth = 15;
    bool customScrollbar = false;  // off: the style draws its own
    int handleDrawMode = 0;        // 1: the handle shows the part of a widget-sized picture that lies below it

private:
    void drawPart(QPainter& painter, int layer, const QRect& area, bool horizontal);
};
