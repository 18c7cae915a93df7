// The DSP root as host and editor meet it. What the editor changes goes to the host's automation from here, and what
// the engine changes by itself to the host's copies of the parameters.
#pragma once

#include <QtCore/QObject>
#include <QtCore/QPointer>
#include <vector>

#include "framework/kxDSP.h"

class Dispatcher;

// The host's parameters are those that the root shows, under the same indices. Sound, notes and values pass through on
// any thread; all else belongs to the user-interface thread.
class Router final : public QObject,
                     public kxObserver,
                     public zov::CInterfaceComponent,
                     public zovPlugin::IDSPInterface,
                     public zovPlugin::IMIDIInterface {
    Q_OBJECT
public:
    // Takes the root. Host and automation may be null.
    Router(kxDSP* root, zovPlugin::IDSPParentInterface* host, zovPlugin::IAutomationInterface* automation);
    ~Router() override;

    kxDSP* root() const { return root_; }
    void setDispatcher(Dispatcher* dispatcher);

    int indexOf(const zovPlugin::IDSPInterface* dsp, long parameterIndex) const;  // the host's, -1 for none
    // How the host automates one of its parameters, to be shown at its control; -1 for not at all.
    void setAutomationState(int index, int state);
    int automationState(int index) const { return automationStates_[index]; }
    void resendAllParameters();                         // the host reads none of them by itself
    void setWithoutAutomation(int index, float value);  // the host sees the new value, but doesn't record it

    // `elck` stops the editor's display of changes when its first byte is 1, and starts it otherwise.
    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override { return root_->getData(key, length); }
    int chunkIdAt(int position) override { return root_->chunkIdAt(position); }
    void setChildParameter(IDSPInterface* child, int index, float value) override;
    void childNotification(IDSPInterface* child, int index) override;

    void release() override { delete this; }
    bool setStreamInfo(zovPlugin::IStreamInfoInterface* info) override;
    void tempoChanged(int flags, double jump) override { root_->tempoChanged(flags, jump); }
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        root_->process(in, out, frames, flags, offset);
    }
    int getParameterCount(bool all) override { return root_->getParameterCount(all); }
    void setParameter(int index, float value) override;
    float getParameter(int index) override;
    const ParameterRecord* getParameterInfo(int index) override;
    float valueOffset(int index, bool& valid) override;
    bool isAutomatable(int index) override { return !isShown(index) || root_->isAutomatable(index); }
    int childParameterMapping(IDSPInterface*, int) override { return -1; }

    bool midiInFromPort(MidiEvent& event, int port, int flag) override {
        return root_->midiInFromPort(event, port, flag);
    }
    bool midiIn(MidiEvent& event) override { return root_->midiIn(event); }
    void pollObserver() override { root_->pollObserver(); }

    void notify(kxDSP* node, int kind, int index, float value, const void* data, int extra) override;

public slots:
    void touchParameter(zovPlugin::IDSPInterface* dsp, long parameterIndex);
    void editParameter(zovPlugin::IDSPInterface* dsp, long parameterIndex, float value);
    void releaseParameter(zovPlugin::IDSPInterface* dsp, long parameterIndex);
    void activateCompareLight();  // the session has changed, though no parameter has
    void resendAutomationState(zovPlugin::IDSPInterface* dsp, long parameterIndex);
    void resetAutomationLightsFromCache();
    void onSomeValueChanged(zovPlugin::IDSPInterface* dsp, long parameterIndex);

private:
    bool isShown(int index) const { return index >= 0 && index < root_->getParameterCount(false); }
    int automationIndex(zovPlugin::IDSPInterface* dsp, long parameterIndex) const;

    kxDSP* const root_;
    zovPlugin::IDSPParentInterface* const host_;
    zovPlugin::IAutomationInterface* const automation_;
    QPointer<Dispatcher> dispatcher_;
    kxDSPProxy proxy_;
    std::vector<int> automationStates_;
    Relaxed<bool> preparing_ = false;  // what changes meanwhile is no edit
};
