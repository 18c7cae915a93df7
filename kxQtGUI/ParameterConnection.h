// Links one widget with one parameter.
#pragma once

#include <QObject>
#include <QPoint>
#include <QString>

#include "framework/kxDSP.h"

// Looks up by name which signals and slots the widget has and connects those. Edits are stored in the node at once;
// what the engine changes comes back through the Dispatcher, which owns the connection and deletes it when the widget
// or the node goes.
class ParameterConnection : public QObject {
    Q_OBJECT
public:
    ParameterConnection(QObject* widget, const kxDSP::kxParameter& parameter);

    QObject* widget() const { return widget_; }
    kxDSP* node() const { return node_; }
    int parameterIndex() const { return index_; }
    const ParameterRecord* record() const;  // null when the node has none of that index
    void sendOffset();                      // when the node reports one
    void sendDefault();

signals:
    void setValue(double val);
    void setValueOffset(double val);  // what modulation adds
    void setDefaultValue(double val);
    void setAutomationState(int state);
    // Of the widget, in turn: every begin is followed by one end.
    void signalBeginValueChange();
    void signalValueChange();
    void signalEndValueChange();
    void signalContextMenuRequested(QPoint pos);
    void signalDisplayValueRequested();
    void stateChanged();

public slots:
    void valueChanged(double val);
    void beginValueChange();
    void endValueChange();
    void getValueText(QString& ins, double value);
    void getValueFromText(QString ins, double& value);
    void contextMenuRequested(QPoint pos) { emit signalContextMenuRequested(pos); }
    void displayValueRequested() { emit signalDisplayValueRequested(); }

private:
    QObject* const widget_;
    kxDSP* const node_;
    const int index_;
    bool touched_ = false;
};

// Replaces "%n" by the parameter's label, "%N" by its key, "%v" by the value's text and "%u" by its unit.
QString formatParameterText(const ParameterRecord* record, QString text, double value);

// Connects two members given by signature, as far as both objects have them.
QMetaObject::Connection connectByName(QObject* sender, const char* signal, QObject* receiver, const char* member);
