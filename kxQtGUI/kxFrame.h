// The skinned base widget: shows a value as one of a sequence of pictures, or as a text.
#pragma once

#include <QWidget>

#include "kxQtGUI/ChildPainter.h"
#include "kxQtGUI/valueText.h"

// The dynamic property "target" names what the frame is bound to (see Dispatcher). Values are 0..1.
class kxFrame : public QWidget, public ChildPainter, public ValueStringRequester {
    Q_OBJECT
    Q_PROPERTY(int position READ position WRITE setPosition)
    Q_PROPERTY(int automation READ automation WRITE setAutomation)
    Q_PROPERTY(int automationLayer READ automationLayer WRITE setAutomationLayer)
    LAYER_PROPERTY(layer(1), renderData, setRenderDataString)
    LAYER_PROPERTIES_2_TO_8
public:
    explicit kxFrame(QWidget* parent = nullptr, const char* name = nullptr);

    int position() const { return position_; }
    virtual void redraw() { requestRedraw(); }
    QString requestValueString(const QString& format, double value) override;

signals:
    void positionChanged(int pos);
    void valueChanged(double value);  // wanted by a gesture; the binding writes it back
    void beginValueChange();
    void endValueChange();
    void getValueText(QString& txt, double value);  // the receiver rewrites the text
    void contextMenuRequested(QPoint pos);          // on the screen
    void clicked();
    void enteredFrame();
    void leftFrame();
    void sendRenderDataString(QString s);

public slots:
    void setAutomationLayer(int layer) { ChildPainter::setAutomationLayer(layer); }
    void setAutomation(int state) { ChildPainter::setAutomation(state); }
    virtual void setPosition(int pos);
    virtual void setPositionWithoutValue(int pos) { change(position_, pos); }
    void sendRenderDataState(bool on) { emit sendRenderDataString(layer(on ? 2 : 1).toString()); }
    void sendRenderDataState(int state);  // 0 sends layer 1
    virtual void setValue(double value);

protected:
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void enterEvent(QEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override { paint(event); }
    void contextMenuEvent(QContextMenuEvent* event) override;

    void renderLayers(QPainter& painter) override { paintLayers(painter, position_); }
    void paint(QPaintEvent* event) override;

private:
    int position_ = 0;
};
