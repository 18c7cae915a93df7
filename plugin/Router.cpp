#include "plugin/Router.h"

#include "framework/keyedData.h"
#include "kxQtGUI/Dispatcher.h"

Router::Router(kxDSP* root, zovPlugin::IDSPParentInterface* host, zovPlugin::IAutomationInterface* automation)
    : root_(root),
      host_(host),
      automation_(automation),
      proxy_(root, this),
      automationStates_(root->getParameterCount(false), -1) {
    proxy_.attach();
}

Router::~Router() {
    proxy_.detach();
    root_->release();
}

void Router::setDispatcher(Dispatcher* dispatcher) {
    dispatcher_ = dispatcher;
}

int Router::indexOf(const zovPlugin::IDSPInterface* dsp, long parameterIndex) const {
    const int index = static_cast<int>(parameterIndex);
    return dsp == root_ && isShown(index) ? index : -1;
}

void Router::setAutomationState(int index, int state) {
    if (!isShown(index)) return;
    automationStates_[index] = state;
    if (dispatcher_) dispatcher_->setAutomationState(root_, index, state);
}

void Router::resendAllParameters() {
    for (int i = 0; host_ && isShown(i); ++i) host_->setChildParameter(this, i, root_->getParameter(i));
}

void Router::setWithoutAutomation(int index, float value) {
    root_->setParameter(index, value);
    if (host_) host_->childNotification(this, index);
}

bool Router::setData(int key, const void* bytes, int length) {
    if (key != DataKey::HostControls) return root_->setData(key, bytes, length);
    const auto first = valueOf<char>(bytes, length);
    if (!dispatcher_ || !first) return false;
    if (*first == 1)
        dispatcher_->disableNotify();
    else
        dispatcher_->enableNotify();
    return false;
}

void Router::setChildParameter(IDSPInterface* child, int index, float value) {
    if (host_) host_->setChildParameter(child, index, value);
}

void Router::childNotification(IDSPInterface* child, int index) {
    if (host_) host_->childNotification(child, index);
}

bool Router::setStreamInfo(zovPlugin::IStreamInfoInterface* info) {
    preparing_ = true;
    const bool prepared = root_->setStreamInfo(info);
    preparing_ = false;
    return prepared;
}

void Router::setParameter(int index, float value) {
    if (isShown(index)) root_->setParameter(index, value);
}

float Router::getParameter(int index) {
    return isShown(index) ? root_->getParameter(index) : 0;
}

const ParameterRecord* Router::getParameterInfo(int index) {
    return isShown(index) ? root_->getParameterInfo(index) : nullptr;
}

float Router::valueOffset(int index, bool& valid) {
    valid = false;
    return isShown(index) ? root_->valueOffset(index, valid) : 0;
}

void Router::notify(kxDSP* node, int kind, int index, float, const void*, int) {
    if (kind != ParameterChanged || !host_ || preparing_) return;
    if (const int own = indexOf(node, index); own >= 0) host_->childNotification(this, own);
}

int Router::automationIndex(zovPlugin::IDSPInterface* dsp, long parameterIndex) const {
    if (!automation_) return -1;
    const int own = indexOf(dsp, parameterIndex);
    return own >= 0 ? own : root_->childParameterMapping(dsp, static_cast<int>(parameterIndex));
}

void Router::touchParameter(zovPlugin::IDSPInterface* dsp, long parameterIndex) {
    if (const int index = automationIndex(dsp, parameterIndex); index >= 0) automation_->touch(index);
}

void Router::editParameter(zovPlugin::IDSPInterface* dsp, long parameterIndex, float value) {
    if (const int index = automationIndex(dsp, parameterIndex); index >= 0) automation_->setValue(index, value);
}

void Router::releaseParameter(zovPlugin::IDSPInterface* dsp, long parameterIndex) {
    if (const int index = automationIndex(dsp, parameterIndex); index >= 0) automation_->release(index);
}

void Router::activateCompareLight() {
    if (host_ && !preparing_) host_->setChildParameter(nullptr, -1, 0);
}

void Router::resendAutomationState(zovPlugin::IDSPInterface* dsp, long parameterIndex) {
    if (const int index = indexOf(dsp, parameterIndex); index >= 0) setAutomationState(index, automationStates_[index]);
}

void Router::resetAutomationLightsFromCache() {
    for (int i = 0; isShown(i); ++i) setAutomationState(i, automationStates_[i]);
}

void Router::onSomeValueChanged(zovPlugin::IDSPInterface*, long parameterIndex) {
    if (parameterIndex < 0) activateCompareLight();
}
