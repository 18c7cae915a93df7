#pragma once

#include <QObject>
#include <QPoint>

// Not a widget at all: bindings only ask for signals and slots.
class FakeWidget : public QObject {
    Q_OBJECT
public:
    double value = -1, offset = 0, defaultValue = -1;
    int automation = -1;

signals:
    void valueChanged(double value);
    void beginValueChange();
    void endValueChange();
    void getValueText(QString& text, double value);
    void getValueFromText(QString text, double& value);
    void clicked();
    void pressed();
    void released();

public slots:
    void setValue(double newValue) { value = newValue; }
    void setValueOffset(double newOffset) { offset = newOffset; }
    void setDefaultValue(double newDefault) { defaultValue = newDefault; }
    void setAutomation(int state) { automation = state; }
};
