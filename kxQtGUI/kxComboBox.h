// The skinned drop-down list of a parameter's steps.
#pragma once

#include <QAbstractItemView>
#include <QComboBox>
#include <optional>

#include "framework/kxParameterType.h"
#include "framework/observer.h"
#include "kxQtGUI/ChildPainter.h"

// Its items are the steps' texts; steps without a text have none. The text of layer 1 (or of the focus layer) shows the
// current item in place of "%s".
class kxComboBox : public QComboBox, public ChildPainter {
    Q_OBJECT
    Q_PROPERTY(int automation READ automation WRITE setAutomation)
    Q_PROPERTY(int automationLayer READ automationLayer WRITE setAutomationLayer)
    Q_PROPERTY(int focusLayer READ focusLayer WRITE setFocusLayer)
    Q_PROPERTY(QFont listBoxFont READ listBoxFont WRITE setListBoxFont)
    Q_PROPERTY(QString renderListBoxData READ noLook WRITE ignoreLook)
    Q_PROPERTY(QString renderItemData READ noLook WRITE ignoreLook)
    Q_PROPERTY(QString renderSelectedItemData READ noLook WRITE ignoreLook)
    LAYER_PROPERTY(layer(1), renderData, setRenderDataString)
    LAYER_PROPERTIES_2_TO_8
public:
    explicit kxComboBox(QWidget* parent = nullptr);

    int focusLayer() const { return focusLayer_; }
    QFont listBoxFont() const { return view()->font(); }
    void setListBoxFont(const QFont& font) { listBoxFont_ = font; }  // from the next opening on
    virtual void setEditable(bool editable);
    virtual void redraw() { requestRedraw(); }

    QSize minimumSizeHint() const override { return {1, 1}; }
    void showPopup() override;
    void hidePopup() override;

signals:
    void contextMenuRequested(QPoint pos);  // on the screen
    void clicked();                         // the list is about to open
    void valueChanged(double value);
    void returnPressed();

public slots:
    void setFocusLayer(int layer) { change(focusLayer_, layer); }  // shown instead of layer 1 while in focus
    void setAutomationLayer(int layer) { ChildPainter::setAutomationLayer(layer); }
    void setAutomation(int state) { ChildPainter::setAutomation(state); }
    void setValue(double value);
    void newItemActivated(int item);

protected:
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void paintEvent(QPaintEvent* event) override { paint(event); }
    void contextMenuEvent(QContextMenuEvent* event) override;
    void changeEvent(QEvent* event) override;
    void renderLayers(QPainter& painter) override;
    void paint(QPaintEvent* event) override;

private:
    QString noLook() const { return {}; }  // the list's items have none
    void ignoreLook(const QString&) {}
    const kxParameterType* type() const;  // of the bound parameter; null without one
    RenderData& mainLayer() { return layer(hasFocus() && isLayer(focusLayer_) ? focusLayer_ : 1); }

    int focusLayer_ = 0;
    std::optional<QFont> listBoxFont_;
    kxDSPProxy proxy_;  // of the bound parameter's node
    int parameterIndex_ = 0;
    const kxParameterType* itemType_ = nullptr;  // whose steps the items are
    int itemStamp_ = 0;
    int wheelSum_ = 0;  // since the last whole notch
};
