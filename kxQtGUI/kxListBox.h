// The skinned list.
#pragma once

#include <QListWidget>

#include "kxQtGUI/ChildPainter.h"
#include "kxQtGUI/kxScrollbarInfo.h"

// Its items stand on the widget's own look; with `customScrollbar` the scroll bars are drawn from layers too.
class kxListBox : public QListWidget, public ChildPainter, public kxScrollbarInfo {
    Q_OBJECT
    Q_PROPERTY(int automation READ automation WRITE setAutomation)
    Q_PROPERTY(int automationLayer READ automationLayer WRITE setAutomationLayer)
    LAYER_PROPERTY(layer(1), renderData, setRenderDataString)
    Q_PROPERTY(bool customScrollbar READ hasCustomScrollbar WRITE setCustomScrollbar)
    Q_PROPERTY(int scrollBarWidth READ scrollBarExtent WRITE setScrollBarWidth)
    Q_PROPERTY(int handleDrawMode READ handleMode WRITE setHandleDrawMode)
    LAYER_PROPERTY(scrollBarLayers[ButtonFrame], scrollBarButtonFrameData, setButtonFrameString)
    LAYER_PROPERTY(scrollBarLayers[SliderFrame], scrollBarSliderFrameData, setSliderFrameString)
    LAYER_PROPERTY(scrollBarLayers[Slider], scrollBarSliderData, setSliderString)
    LAYER_PROPERTY(scrollBarLayers[Up], scrollBarUpData, setUpString)
    LAYER_PROPERTY(scrollBarLayers[Down], scrollBarDownData, setDownString)
    LAYER_PROPERTY(scrollBarLayers[PressedUp], scrollBarPressedUpData, setPressedUpString)
    LAYER_PROPERTY(scrollBarLayers[PressedDown], scrollBarPressedDownData, setPressedDownString)
    LAYER_PROPERTY(scrollBarLayers[PressedSlider], scrollBarPressedSliderData, setPressedSliderString)
    LAYER_PROPERTY(scrollBarLayers[Horizontal + SliderFrame], scrollBarHSliderFrameData, setHSliderFrameString)
    LAYER_PROPERTY(scrollBarLayers[Horizontal + ButtonFrame], scrollBarHButtonFrameData, setHButtonFrameString)
    LAYER_PROPERTY(scrollBarLayers[Horizontal + Slider], scrollBarHSliderData, setHSliderString)
    LAYER_PROPERTY(scrollBarLayers[Horizontal + Up], scrollBarHUpData, setHUpString)
    LAYER_PROPERTY(scrollBarLayers[Horizontal + Down], scrollBarHDownData, setHDownString)
    LAYER_PROPERTY(scrollBarLayers[Horizontal + PressedSlider], scrollBarHPressedSliderData, setHPressedSliderString)
    LAYER_PROPERTY(scrollBarLayers[Horizontal + PressedUp], scrollBarHPressedUpData, setHPressedUpString)
    LAYER_PROPERTY(scrollBarLayers[Horizontal + PressedDown], scrollBarHPressedDownData, setHPressedDownString)
    LAYER_PROPERTY(itemLayer_, renderItemData, setRenderItemDataString)
    LAYER_PROPERTY(selectedItemLayer_, renderSelectedItemData, setRenderSelectedItemDataString)
    LAYER_PROPERTIES_2_TO_8
public:
    explicit kxListBox(QWidget* parent = nullptr);

    bool hasCustomScrollbar() const { return customScrollbar; }
    int scrollBarExtent() const { return scrollBarWidth; }
    int handleMode() const { return handleDrawMode; }
    void setCustomScrollbar(bool on);
    void setScrollBarWidth(int width);  // 0..100 pixels
    void setHandleDrawMode(int mode) { change(handleDrawMode, mode); }
    virtual void redraw() { requestRedraw(); }
    virtual void drawLayersOver(QPainter* painter);
    virtual void showList() { show(); }

public slots:
    void createTestDoc();  // ten more items
    void clearTestDoc() { clear(); }
    void setAutomationLayer(int layer) { ChildPainter::setAutomationLayer(layer); }
    void setAutomation(int state) { ChildPainter::setAutomation(state); }

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void renderLayers(QPainter& painter) override { drawLayersOver(&painter); }

private:
    RenderData itemLayer_{this}, selectedItemLayer_{this};  // kept for the forms
};
