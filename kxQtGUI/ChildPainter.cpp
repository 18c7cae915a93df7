#include "kxQtGUI/ChildPainter.h"

#include <QPaintEvent>
#include <QPainter>
#include <algorithm>
#include <utility>

#include "kxQtGUI/kxStyle.h"

QColor ChildPainter::unpainted;

ChildPainter::ChildPainter(QWidget* widget)
    : RepaintScheduler(widget), layers_{RenderData(this), RenderData(this), RenderData(this), RenderData(this),
                                        RenderData(this), RenderData(this), RenderData(this), RenderData(this)} {}

void ChildPainter::applyStyle() {
    widget()->setStyle(kxStyle::instance());
}

int ChildPainter::layerNumber(const RenderData* layer) const {
    for (int i = 0; i < layerCount; ++i)
        if (&layers_[i] == layer) return i + 1;
    return 0;
}

void ChildPainter::requestRedraw() {
    if (dirty_) return;
    dirty_ = true;
    if (widget()->isVisible()) schedule();
    redrawChildren();
}

void ChildPainter::followGeometry(const QEvent& event) {
    if (event.type() == QEvent::Move || event.type() == QEvent::Resize) requestRedraw();
}

void ChildPainter::redrawChildren() {
    redrawInside(widget());
}

void ChildPainter::redrawInside(QWidget* parent) {
    for (QObject* object : parent->children()) {
        if (!object->isWidgetType()) continue;
        auto* child = static_cast<QWidget*>(object);
        if (auto* painter = dynamic_cast<ChildPainter*>(child))
            painter->requestRedraw();
        else if (looksThrough(child))
            redrawInside(child);
    }
}

// Containers without a look of their own.
bool ChildPainter::looksThrough(QWidget* widget) {
    if (auto* painter = dynamic_cast<ChildPainter*>(widget)) return painter->isTransparent();
    return widget->layout() || widget->inherits("QSplitter") || widget->objectName() == "qt_scrollarea_viewport";
}

ChildPainter::Background ChildPainter::findBackground() const {
    Background background{widget()->parentWidget(), widget()->pos()};
    while (background.source && looksThrough(background.source) && !background.source->isWindow()) {
        background.offset += background.source->pos();
        background.source = background.source->parentWidget();
    }
    return background;
}

bool ChildPainter::ensureCache() {
    const QWidget& w = *widget();
    if (!dirty_) {
        if (cache_.size() == w.size() && !textAppearanceChanged()) return false;
        redrawChildren();  // nobody told them
    }
    QImage image = std::exchange(cache_, {});  // its memory serves again
    if (image.size() != w.size()) image = QImage(w.size(), QImage::Format_ARGB32_Premultiplied);
    if (!image.isNull()) {
        QPainter painter(&image);
        paintBackground(painter, w.rect());
        renderLayers(painter);
    }
    cache_ = image;
    font_ = w.font();
    textBrush_ = w.palette().windowText();
    dirty_ = false;

    // An ancestor that still waits would swallow further requests. It renders anew when it is painted.
    for (QWidget* parent = w.parentWidget(); parent; parent = parent->parentWidget()) {
        auto* painter = dynamic_cast<ChildPainter*>(parent);
        if (!painter) continue;
        if (!painter->dirty_) break;
        painter->dirty_ = false;
        painter->cache_ = {};
    }
    return true;
}

bool ChildPainter::textAppearanceChanged() {
    return !layer(1).text.isEmpty() && (widget()->font() != font_ || widget()->palette().windowText() != textBrush_);
}

void ChildPainter::paintBackground(QPainter& painter, const QRect& area) {
    const Background background = findBackground();
    const QRect below = area.translated(background.offset);
    auto* source = dynamic_cast<ChildPainter*>(background.source);
    painter.setCompositionMode(QPainter::CompositionMode_Source);  // opaque anyway, and faster
    if (!source || !background.source->rect().contains(below))
        painter.fillRect(area, unpainted.isValid() ? unpainted : widget()->palette().color(QPalette::Window));
    if (source) {
        source->ensureCache();
        painter.drawImage(area.topLeft(), source->cache_, below);
    }
    painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
    backgroundOffset_ = background.offset;
}

void ChildPainter::paint(QPaintEvent* event) {
    const Background background = findBackground();
    if (background.offset != backgroundOffset_ && dynamic_cast<ChildPainter*>(background.source)) cache_ = {};
    const bool rendered = ensureCache();
    QPainter painter(widget());
    painter.drawImage(event->rect().topLeft(), cache_, event->rect());
    if (rendered) afterRender(cache_);
}

void ChildPainter::paintLayers(QPainter& painter, int frame, int last, int hidden) {
    for (int number = layerCount; number >= last; --number) {
        RenderData& shown = layer(number);
        if (hidden >> (number - 1) & 1 || shown.drawIntensity <= 0 || shown.drawMode == RenderData::AboveText) continue;
        const int n = number == automationLayer_ ? automation_ : frame;
        if (n >= 0) paintFrame(painter, shown, n);
    }
}

void ChildPainter::paintFrame(QPainter& painter, RenderData& layer, int frame) {
    const kxPixmap picture = layer.getFrame(frame);
    if (!picture.isNull() || !layer.text.isEmpty()) layer.draw(painter, picture, layer.pixmapOffset);
}

bool ChildPainter::paintLayerAt(QPainter& painter, double position, int number) {
    RenderData& shown = layer(number);
    if (shown.drawIntensity <= 0 || shown.drawMode == RenderData::AboveText) return false;
    paintFrame(painter, shown, shown.isSequence() ? shown.frameAt(position) : 0);
    return true;
}

void ChildPainter::paintText(QPainter& painter, const RenderData& layer, const QString& text, int flags) {
    QColor colour = layer.textColor;
    colour.setAlpha(std::clamp(layer.drawIntensity, 0, 255));
    painter.setPen(colour);
    painter.setFont(widget()->font());
    painter.drawText(widget()->rect().translated(layer.textOffset), textFlags(layer.textAlignment) | flags, text);
}
