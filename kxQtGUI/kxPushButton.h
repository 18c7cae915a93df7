// The skinned button.
#pragma once

#include <QPushButton>

#include "kxQtGUI/ChildPainterButton.h"

// Reports its state as 0 or 1, with a middle look as 0, 0.5 or 1, and shows what its binding writes back.
class kxPushButton : public QPushButton, public ChildPainterButton {
    Q_OBJECT
    Q_PROPERTY(ParamChangeModes paramChangeMode READ paramChangeMode WRITE setParamChangeMode)
    Q_PROPERTY(double value READ value WRITE setValue)
    Q_PROPERTY(int automation READ automation WRITE setAutomation)
    Q_PROPERTY(int automationLayer READ automationLayer WRITE setAutomationLayer)
    Q_PROPERTY(bool useWheel READ useWheel WRITE setUseWheel)
    Q_PROPERTY(int animationSpeed READ animationSpeed WRITE setAnimationSpeed)
    Q_PROPERTY(bool drawHoverBeforeDown READ drawHoverBeforeDown WRITE setDrawHoverBeforeDown)
    Q_PROPERTY(int triStateLayer READ triStateLayer WRITE setTriStateLayer)
    LAYER_PROPERTY(layer(1), renderOffData, setRenderOffDataString)
    LAYER_PROPERTY(onLayer, renderOnData, setRenderOnDataString)
    LAYER_PROPERTY(disabledLayer, renderDisabledData, setRenderDisabledDataString)
    LAYER_PROPERTY(hoverLayer, renderHoverData, setRenderHoverDataString)
    LAYER_PROPERTIES_2_TO_8
public:
    enum ParamChangeModes {
        None,     // a plain button, checkable or not
        OneShot,  // each release sends 1
        Hold,     // 1 while it is held
    };
    Q_ENUM(ParamChangeModes)

    explicit kxPushButton(QWidget* parent = nullptr);

    ParamChangeModes paramChangeMode() const { return paramChangeMode_; }
    double value() const { return isChecked() ? 1 : 0; }
    bool useWheel() const { return useWheel_; }
    bool isOn() const override { return isDown() || isChecked(); }
    virtual void redraw() { requestRedraw(); }

signals:
    void valueChanged(double value);
    void contextMenuRequested(QPoint pos);  // on the screen
    void enteredPushButton();
    void leftPushButton();
    void dragAndDropEvent(QEvent* e);

public slots:
    void setAutomationLayer(int layer) { ChildPainter::setAutomationLayer(layer); }
    void setAutomation(int state) { ChildPainter::setAutomation(state); }
    void setParamChangeMode(ParamChangeModes pcm) { paramChangeMode_ = pcm; }
    void setUseWheel(bool on) { useWheel_ = on; }
    virtual void setValue(double value);
    void setEnableOffsetCorona(bool enable) { change(enableOffsetCorona_, enable); }
    void setValueOffset(double off);

protected slots:
    void buttonToggled(bool checked);

protected:
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void enterEvent(QEvent*) override { emit enteredPushButton(); }
    void leaveEvent(QEvent*) override { emit leftPushButton(); }
    void paintEvent(QPaintEvent* event) override { paint(event); }
    void contextMenuEvent(QContextMenuEvent* event) override;
    void changeEvent(QEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    void showValue(double value);
    void showState(bool on, int triState);
    void letGo();

    ParamChangeModes paramChangeMode_ = None;
    double value_ = 0, valueOffset_ = 0;
    bool enableOffsetCorona_ = false;  // the offset counts too
    bool pressed_ = false;
    bool useWheel_ = false;
    float wheelSum_ = 0;
};
