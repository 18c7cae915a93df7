#include "kxQtGUI/ParameterConnection.h"

#include <QMetaMethod>
#include <QPointer>
#include <algorithm>
#include <cmath>

QMetaObject::Connection connectByName(QObject* sender, const char* signal, QObject* receiver, const char* member) {
    const int from = sender->metaObject()->indexOfSignal(signal), to = receiver->metaObject()->indexOfMethod(member);
    if (from < 0 || to < 0) return {};
    return QObject::connect(sender, sender->metaObject()->method(from), receiver, receiver->metaObject()->method(to),
                            Qt::DirectConnection);
}

QString formatParameterText(const ParameterRecord* record, QString text, double value) {
    if (!record) return text.replace("%n", "--").replace("%N", "---").replace("%v", "-").replace("%u", "");
    const kxParameterType* type = record->type;
    text.replace("%n", QString::fromUtf8(record->label)).replace("%N", QString::fromUtf8(record->key));
    if (text.contains("%u")) text.replace("%u", type ? QString::fromStdString(type->getUnitText(value)) : QString());
    if (text.contains("%v"))
        text.replace("%v", type ? QString::fromStdString(type->getValueText(value))
                                : QString::number(value * 100, 'g', 6) + " %");
    return text;
}

ParameterConnection::ParameterConnection(QObject* widget, const kxDSP::kxParameter& parameter)
    : widget_(widget), node_(parameter.node), index_(parameter.index) {
    for (const char* edit : {"valueChanged(double)", "beginValueChange()", "endValueChange()",
                             "getValueText(QString&,double)", "getValueFromText(QString,double&)",
                             "displayValueRequested()", "contextMenuRequested(QPoint)", "stateChanged()"})
        connectByName(widget, edit, this, edit);
    for (const char* update : {"setValue(double)", "setValueOffset(double)", "setDefaultValue(double)"})
        connectByName(this, update, widget, update);
    connectByName(this, "setAutomationState(int)", widget, "setAutomation(int)");

    emit setValue(node_->getParameter(index_));
    const ParameterRecord* info = record();
    if (!info || !info->type || info->type->getStepCount() == 0) sendOffset();
    sendDefault();
}

const ParameterRecord* ParameterConnection::record() const {
    const ParameterRecord* fixed = kxDSP::muteOrSoloRecord(index_);
    return fixed ? fixed : node_->getParameterInfo(index_);
}

void ParameterConnection::sendOffset() {
    bool valid = false;
    const float offset = node_->valueOffset(index_, valid);
    if (valid) emit setValueOffset(offset);
}

void ParameterConnection::sendDefault() {
    if (const ParameterRecord* info = record()) emit setDefaultValue(info->defaultValue);
}

void ParameterConnection::valueChanged(double val) {
    if (!std::isfinite(val)) return;
    const QPointer<ParameterConnection> alive = this;  // what follows may bind the widget anew
    node_->setParameter(index_, static_cast<float>(std::clamp(val, 0.0, 1.0)));
    if (alive) emit signalValueChange();
}

void ParameterConnection::beginValueChange() {
    if (touched_) return;
    touched_ = true;
    emit signalBeginValueChange();
}

void ParameterConnection::endValueChange() {
    if (!touched_) return;
    touched_ = false;
    emit signalEndValueChange();
}

void ParameterConnection::getValueText(QString& ins, double value) {
    ins = formatParameterText(record(), ins, value);
}

void ParameterConnection::getValueFromText(QString ins, double& value) {
    const ParameterRecord* info = record();
    if (!info || !info->type) return;
    // The value as set: a part's own may be modulated.
    auto* owner = dynamic_cast<kxDSP*>(node_->parentNode());
    kxPartHost* host = node_->isPart() && owner ? owner->partHost() : nullptr;
    const int part = host ? host->partIndex(node_) : -1;
    const float current = part >= 0 ? host->partParameterValue(part, index_) : node_->getParameter(index_);
    value = info->type->valueFromEntry(ins.toStdString(), current);
}
