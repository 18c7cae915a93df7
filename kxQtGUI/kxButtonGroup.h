// A box whose buttons belong together.
#pragma once

#include <QButtonGroup>
#include <QGroupBox>

#include "kxQtGUI/ChildPainter.h"

// Buttons join by being placed inside: all of them with `exclusive`, only radio buttons with `radioButtonExclusive`.
// One that joins gets the smallest free id.
class kxButtonGroupBase : public QGroupBox {
    Q_OBJECT
    Q_PROPERTY(bool exclusive READ exclusive WRITE setExclusive)
    Q_PROPERTY(bool radioButtonExclusive READ radioButtonExclusive WRITE setRadioButtonExclusive)
    Q_PROPERTY(int selectedId READ selectedId WRITE setButton)
public:
    explicit kxButtonGroupBase(QWidget* parent = nullptr);

    bool exclusive() const { return exclusive_; }
    void setExclusive(bool on);
    bool radioButtonExclusive() const { return radioButtonExclusive_; }
    void setRadioButtonExclusive(bool on);
    int selectedId() const;  // of the one button that is checked; -1 for none or more

    int insert(QAbstractButton* button, int id = -1);  // the id, or -1 when it doesn't join; takes the id's place
    void remove(QAbstractButton* button) { members_.removeButton(button); }
    int idOf(QAbstractButton* button) const { return members_.id(button); }  // -1 for others
    int memberCount() { return members().buttons().size(); }

signals:
    void pressed(int id);
    void released(int id);
    void clicked(int id);

public slots:
    void setButton(int id);

protected:
    bool event(QEvent* event) override;

private:
    QButtonGroup& members();  // also those that would join only when the group is shown
    void redrawButtons();

    bool exclusive_ = false, radioButtonExclusive_ = true;
    QButtonGroup members_;
};

// With a skin, and bound to one parameter: its value is the checked button, or the frame that the skin shows.
class kxButtonGroup : public kxButtonGroupBase, public ChildPainter {
    Q_OBJECT
    Q_PROPERTY(bool emitValue READ emitValue WRITE setEmitValue)
    Q_PROPERTY(int position READ position WRITE setPosition)
    Q_PROPERTY(int automation READ automation WRITE setAutomation)
    Q_PROPERTY(int automationLayer READ automationLayer WRITE setAutomationLayer)
    Q_PROPERTY(double value READ value WRITE setValue)
    LAYER_PROPERTY(layer(1), render1Data, setRender1DataString)
    LAYER_PROPERTIES_2_TO_8
public:
    explicit kxButtonGroup(QWidget* parent = nullptr);

    bool emitValue() const { return emitValue_; }
    int position() const { return position_; }
    virtual double value();

signals:
    void positionChanged(int pos);
    void valueChanged(double value);
    void sendRenderDataString(QString s);

public slots:
    virtual void setPosition(int pos) { change(position_, pos); }
    virtual void setEmitValue(bool on) { emitValue_ = on; }  // the checked button is the value
    virtual void setValue(double value);
    void setAutomationLayer(int layer) { ChildPainter::setAutomationLayer(layer); }
    void setAutomation(int state) { ChildPainter::setAutomation(state); }
    void childButtonClicked(int id);
    void sendRenderDataState(bool on) { emit sendRenderDataString(layer(on ? 2 : 1).toString()); }
    void sendRenderDataState(int state);  // 0 sends layer 1

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override { paint(event); }
    void renderLayers(QPainter& painter) override { paintLayers(painter, position_); }

private:
    int position_ = 0;
    bool emitValue_ = false;
    double value_ = 0;
};
