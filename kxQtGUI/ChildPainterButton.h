// Paints a skinned button: layer 1 is its look while off, three more show it on, disabled and under the mouse.
#pragma once

#include <QTimer>

#include "kxQtGUI/ChildPainter.h"

// Buttons that overlap show each other's state: each draws the others into its own background. With an animation speed
// the sequence of layer 1 plays while switching on, that of the on layer while switching off.
class ChildPainterButton : public ChildPainter {
public:
    explicit ChildPainterButton(QWidget* widget);

    RenderData onLayer{this}, disabledLayer{this}, hoverLayer{this};
    void setCaption(const QString& text) {  // on and off
        layer(1).setText(text);
        onLayer.setText(text);
    }

    int animationSpeed() const { return animationSpeed_; }
    void setAnimationSpeed(int milliseconds) { change(animationSpeed_, milliseconds); }  // a frame; below 1: none
    bool drawHoverBeforeDown() const { return drawHoverBeforeDown_; }
    void setDrawHoverBeforeDown(bool on) { change(drawHoverBeforeDown_, on); }  // the on look over the hover look
    int triStateLayer() const { return triStateLayer_; }
    void setTriStateLayer(int number) { change(triStateLayer_, number); }  // the middle look; below 2: two states

    virtual bool isOn() const = 0;

protected:
    void renderLayers(QPainter& painter) override;
    bool textAppearanceChanged() override;
    void paint(QPaintEvent* event) override;
    // For the button's event(). True for drag and drop, which a button only reports.
    bool followEvent(const QEvent& event);

    int triState_ = 0;  // 0, 1 or 2

private:
    struct Look {
        bool on = false;
        int transition = 0, hover = 0;  // frames
        bool operator==(const Look&) const = default;
    };

    void paintState(QPainter& painter);
    void paintSteadyState(QPainter& painter, bool on);
    bool paintLayerText(QPainter& painter, RenderData& layer);
    bool isHovered() const { return widget()->underMouse() && hoverLayer.hasContent(); }
    bool isAnimating() const { return animationSpeed_ > 0 && (isOn() != shown_.on || isHovered()); }
    void advanceAnimation();
    void redrawOverlapping();
    std::vector<ChildPainterButton*> overlapping() const;  // this one too

    int animationSpeed_ = 0;
    bool drawHoverBeforeDown_ = false;
    int triStateLayer_ = 0;
    Look shown_, rendered_;  // what the animation has reached, what the cache shows
    QTimer timer_;
};
