// Paints a skinned widget: its layers over the piece of the nearest skinned ancestor that lies below it.
#pragma once

#include <QBrush>
#include <QFont>
#include <array>

#include "kxQtGUI/RenderData.h"
#include "kxQtGUI/RepaintScheduler.h"

// Declares a layer's property and slot in a widget with a ChildPainter; both take the layer's text.
#define LAYER_PROPERTY(layer, name, setter)         \
    Q_PROPERTY(QString name READ name WRITE setter) \
public:                                             \
    QString name() {                                \
        return (layer).toString();                  \
    }                                               \
    Q_SLOT void setter(QString s) {                 \
        (layer).parse(s);                           \
    }

#define LAYER_PROPERTIES_2_TO_8                                 \
    LAYER_PROPERTY(layer(2), render2Data, setRender2DataString) \
    LAYER_PROPERTY(layer(3), render3Data, setRender3DataString) \
    LAYER_PROPERTY(layer(4), render4Data, setRender4DataString) \
    LAYER_PROPERTY(layer(5), render5Data, setRender5DataString) \
    LAYER_PROPERTY(layer(6), render6Data, setRender6DataString) \
    LAYER_PROPERTY(layer(7), render7Data, setRender7DataString) \
    LAYER_PROPERTY(layer(8), render8Data, setRender8DataString)

class QPaintEvent;

// Every skinned widget carries one as a base. It keeps one image of the widget's complete appearance and serves paint
// events from it; a change marks the widget and everything skinned inside it, and the next paint renders them anew,
// ancestors first. User-interface thread only.
class ChildPainter : public RepaintScheduler {
public:
    static constexpr int layerCount = 8;

    explicit ChildPainter(QWidget* widget);

    // Layer 1 lies on top, layer 8 at the bottom.
    RenderData& layer(int number) { return layers_[number - 1]; }
    const RenderData& layer(int number) const { return layers_[number - 1]; }
    int layerNumber(const RenderData* layer) const;  // 0 when it isn't one of the eight
    static bool isLayer(int number) { return number >= 1 && number <= layerCount; }

    virtual void requestRedraw();
    virtual void redrawChildren();

    // The appearance, rendered now if need be; whether it was.
    bool ensureCache();
    const kxPixmap& cache() const { return cache_; }

    // The state of the parameter's automation: a frame of one layer, which stays hidden below 0. 0: no such layer.
    int automationLayer() const { return automationLayer_; }
    int automation() const { return automation_; }
    void setAutomationLayer(int number) { change(automationLayer_, number); }
    void setAutomation(int state) { change(automation_, state); }

    // For tests: what shows where nothing painted. Otherwise the palette's window colour.
    static QColor unpainted;

protected:
    // For the body of the widget's constructor: it sends an event, which must not meet a half-built widget.
    void applyStyle();

    virtual void renderLayers(QPainter& painter) = 0;
    virtual void afterRender(const kxPixmap&) {}
    virtual bool textAppearanceChanged();
    virtual bool isTransparent() { return false; }  // looked through when a widget inside looks for its background
    virtual void paint(QPaintEvent* event);
    void followGeometry(const QEvent& event);  // for the widget's event(): redraws it when moved or resized

    void paintBackground(QPainter& painter, const QRect& area);
    // The layers from 8 to `last`, except those whose bit (1 for layer 1, 2 for layer 2, 4, ...) is in `hidden`.
    void paintLayers(QPainter& painter, int frame, int last = 1, int hidden = 0);
    void paintFrame(QPainter& painter, RenderData& layer, int frame);  // nothing without picture and text
    // One layer, at a position 0..1 of its pictures; false when it is hidden.
    bool paintLayerAt(QPainter& painter, double position, int number);

    // A text as Qt draws it, over the finished appearance.
    void paintText(QPainter& painter, const RenderData& layer, const QString& text, int flags = Qt::TextSingleLine);

    template <typename T>
    void change(T& setting, const T& value) {  // redraws when it differs
        if (setting == value) return;
        setting = value;
        requestRedraw();
    }

private:
    struct Background {
        QWidget* source;
        QPoint offset;  // of this widget in it
    };
    Background findBackground() const;
    static bool looksThrough(QWidget* widget);
    void redrawInside(QWidget* widget);

    std::array<RenderData, layerCount> layers_;
    bool dirty_ = true;
    kxPixmap cache_;
    QFont font_;
    QBrush textBrush_;
    QPoint backgroundOffset_{-1, -1};
    int automationLayer_ = 0;
    int automation_ = -1;
};
