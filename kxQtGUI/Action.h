// A named operation that widgets can run: found in the object tree like a parameter.
#pragma once

#include <QObject>
#include <QString>

#include "framework/object.h"

// Owned by the node that hands it out. Widgets reach it through their target only; inside trigger() sender() tells
// which one it was. User-interface thread only.
class Action : public QObject, public zov::INode::IAttribute {
    Q_OBJECT
public:
    virtual void setName(const QString& name) { name_ = name; }
    virtual QString name() const { return name_; }

signals:
    void triggerStart();  // before the work and after it
    void triggerEnd();
    void dspStateChanged();

public slots:
    virtual bool trigger() = 0;                 // whether the work was done
    virtual bool untrigger() { return false; }  // for what lasts while a button is held

private:
    QString name_;
};
