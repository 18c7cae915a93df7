// Radio buttons of a kxButtonGroup.
#pragma once

#include <QRadioButton>

#include "kxQtGUI/ChildPainterButton.h"

class kxDesignerRadioButton : public QRadioButton {
    Q_OBJECT
    Q_PROPERTY(int buttonGroupId READ buttonGroupId WRITE setButtonGroupId)
public:
    using QRadioButton::QRadioButton;

    int buttonGroupId() const;  // kept by the group that is its parent; -1 without one
    void setButtonGroupId(int id);
};

// Drawn like a kxPushButton.
class kxRadioButton : public kxDesignerRadioButton, public ChildPainterButton {
    Q_OBJECT
    Q_PROPERTY(int automation READ automation WRITE setAutomation)
    Q_PROPERTY(int automationLayer READ automationLayer WRITE setAutomationLayer)
    Q_PROPERTY(bool drawHoverBeforeDown READ drawHoverBeforeDown WRITE setDrawHoverBeforeDown)
    Q_PROPERTY(int animationSpeed READ animationSpeed WRITE setAnimationSpeed)
    LAYER_PROPERTY(layer(1), renderOffData, setRenderOffDataString)
    LAYER_PROPERTY(onLayer, renderOnData, setRenderOnDataString)
    LAYER_PROPERTY(hoverLayer, renderHoverData, setRenderHoverDataString)
    LAYER_PROPERTIES_2_TO_8
public:
    explicit kxRadioButton(QWidget* parent = nullptr);

    bool isOn() const override { return isDown() || isChecked(); }

signals:
    void contextMenuRequested(QPoint pos);  // on the screen
    void doubleClicked();
    void dragAndDropEvent(QEvent* e);

public slots:
    void setAnimationSpeed(int speed) { ChildPainterButton::setAnimationSpeed(speed); }
    void setAutomationLayer(int layer) { ChildPainter::setAutomationLayer(layer); }
    void setAutomation(int state) { ChildPainter::setAutomation(state); }

protected:
    bool event(QEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void paintEvent(QPaintEvent* event) override { paint(event); }
    bool hitButton(const QPoint& point) const override { return rect().contains(point); }
};
