#include "kxQtGUI/ChildPainterButton.h"

#include <QEvent>
#include <QPainter>

ChildPainterButton::ChildPainterButton(QWidget* widget) : ChildPainter(widget) {
    QObject::connect(&timer_, &QTimer::timeout, widget, [this] {
        advanceAnimation();
        redrawOverlapping();
    });
}

std::vector<ChildPainterButton*> ChildPainterButton::overlapping() const {
    std::vector<ChildPainterButton*> buttons;
    if (const QWidget* parent = widget()->parentWidget())
        for (QObject* child : parent->children())
            if (auto* button = dynamic_cast<ChildPainterButton*>(child))
                if (button == this ||
                    (button->widget()->isVisible() && button->widget()->geometry().intersects(widget()->geometry())))
                    buttons.push_back(button);
    return buttons;
}

void ChildPainterButton::redrawOverlapping() {
    for (ChildPainterButton* button : overlapping()) button->requestRedraw();
}

bool ChildPainterButton::followEvent(const QEvent& event) {
    switch (event.type()) {
        case QEvent::DragEnter:
        case QEvent::DragMove:
        case QEvent::DragLeave:
        case QEvent::Drop: return true;
        case QEvent::Enter:
        case QEvent::Leave:
            shown_.hover = 0;
            if (hoverLayer.hasContent()) redrawOverlapping();
            break;
        default: followGeometry(event);
    }
    return false;
}

void ChildPainterButton::renderLayers(QPainter& painter) {
    const bool switched = rendered_.on != isOn();
    const auto buttons = overlapping();
    for (ChildPainterButton* button : buttons) {
        const QPoint offset = button->widget()->pos() - widget()->pos();
        painter.translate(offset);
        button->paintState(painter);
        painter.translate(-offset);
    }
    if (buttons.empty()) paintState(painter);  // a window of its own
    rendered_ = {isOn(), shown_.transition, shown_.hover};
    if (switched)
        for (ChildPainterButton* button : buttons)
            if (button != this) button->requestRedraw();
    if (!isAnimating())
        timer_.stop();
    else if (!timer_.isActive())
        timer_.start(animationSpeed_);
}

bool ChildPainterButton::textAppearanceChanged() {
    return ChildPainter::textAppearanceChanged() || isOn() != rendered_.on ||
           (isAnimating() && rendered_ != Look{isOn(), shown_.transition, shown_.hover});
}

void ChildPainterButton::paintState(QPainter& painter) {
    paintLayers(painter, 0, 2, triStateLayer_ >= 2 ? 1 << (triStateLayer_ - 1) : 0);
    const bool on = isOn();
    if (animationSpeed_ < 1) shown_.on = on;
    const bool later = on && shown_.on && drawHoverBeforeDown_;
    if (shown_.on != on) {
        const bool backwards = shown_.on && !onLayer.hasContent() && onLayer.text.isEmpty();
        paintFrame(painter, shown_.on && !backwards ? onLayer : layer(1), shown_.transition);
    } else if (!later) {
        paintSteadyState(painter, on);
    }
    if (isHovered()) paintFrame(painter, hoverLayer, shown_.hover);
    if (later) paintSteadyState(painter, on);
}

void ChildPainterButton::paintSteadyState(QPainter& painter, bool on) {
    const auto has = [](const RenderData& look) { return look.hasContent() || !look.text.isEmpty(); };
    const bool enabled = widget()->isEnabled();
    RenderData& special = enabled ? onLayer : disabledLayer;
    const bool middle = triStateLayer_ > 1 && isLayer(triStateLayer_) && triState_ == 1;
    if (enabled && !on)
        paintFrame(painter, layer(middle ? triStateLayer_ : 1), 0);
    else if (has(special))
        paintFrame(painter, special, 0);
    else
        paintFrame(painter, layer(1), std::max(layer(1).frameCount() - 1, 0));
}

void ChildPainterButton::advanceAnimation() {
    const auto length = [](const RenderData& look) { return look.fakePixmap ? 1 : look.frameCount(); };
    const bool on = isOn();
    if (on && !shown_.on) {
        if (++shown_.transition >= length(layer(1))) {
            shown_.on = true;
            if (onLayer.hasContent()) shown_.transition = 0;
        }
    } else if (!on && shown_.on) {
        if (!onLayer.hasContent()) {  // layer 1 plays backwards
            if (--shown_.transition < 0) shown_ = {};
        } else if (++shown_.transition >= length(onLayer)) {
            shown_ = {};
        }
    }
    if (widget()->underMouse() && ++shown_.hover >= length(hoverLayer)) shown_.hover = 0;
}

void ChildPainterButton::paint(QPaintEvent* event) {
    ChildPainter::paint(event);
    QPainter painter(widget());
    if (layer(4).drawMode == RenderData::AboveText) paintLayerText(painter, layer(4));
    RenderData& state = !widget()->isEnabled() ? disabledLayer : shown_.on ? onLayer : layer(1);
    if (paintLayerText(painter, state)) return;
    for (int number = 2; number <= layerCount; ++number)
        if (paintLayerText(painter, layer(number)) && layer(number).prerender) return;
}

bool ChildPainterButton::paintLayerText(QPainter& painter, RenderData& layer) {
    if (layer.text.isEmpty() || layer.drawIntensity <= 0) return false;
    if (layer.prerender && !layer.prerendered().isNull()) {
        painter.drawImage(0, 0, layer.prerendered());
        return true;
    }
    paintText(painter, layer, layer.text, 0);
    if (layer.drawMode == RenderData::AboveText) painter.drawImage(layer.pixmapOffset, layer.getFrame(0));
    return true;
}
