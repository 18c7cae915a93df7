// The instrument's DSP root: its 314 parameters, the morph between four states, and everything else that editor,
// presets and sessions ask of it by data keys.
#pragma once

#include <functional>
#include <thread>

#include "framework/keyedData.h"
#include "synth/CFenwrightDSP.h"
#include "synth/Morph.h"
#include "synth/Zelk.h"
#include "synth/ZelkFXGroup.h"

class ZelkDSP final : public CFenwrightDSP {
public:
    ZelkDSP(zov::Node* parent, zovPlugin::IDSPParentInterface* host, zovPlugin::IStreamInfoInterface* stream);

    Zelk& synth() { return *synth_; }

    // Appends the assignments that a new instance starts with.
    void setAssignmentTable(zovPlugin::IAssignmentTable& table);
    // Told the name of each preset that was loaded or saved.
    std::function<void(const char* name)> presetLoaded;

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    int chunkIdAt(int position) override { return position == 0 ? fourCharCode("prst") : 0; }
    void setChildParameter(zovPlugin::IDSPInterface* child, int index, float value) override;
    int childParameterMapping(zovPlugin::IDSPInterface* child, int index) override;

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    void setParameter(int index, float value) override;
    float getParameter(int index) override;
    const ParameterRecord* getParameterInfo(int index) override;
    float valueOffset(int index, bool& valid) override;
    bool midiIn(MidiEvent& event) override;
    void pollObserver() override;

private:
    using MorphBlock = Zov::Spectral::MorphBlock;

    bool onOwnThread() const { return std::this_thread::get_id() == thread_; }
    void forward(int index, float value);                                          // to the part that it belongs to
    const kxParameter* findEffectValue(const std::string& part, const char* key);  // null in a patch without the part
    void reportChange(int index);  // by anything but its own control: tells editor and host
    void refreshTypes();
    void reportOffsets();  // a value's offset travels with the value: sends those again whose offset has changed

    // Morph.
    void blendMorph(bool tellHost = true);
    bool followPath(const MorphBlock& block, float position);  // whether the position changed
    void travel(int frames);
    bool editMorph(bool changed);  // after an edit of morph_: publishes it; answers whether there was one
    bool setMorphCorner(int corner, bool stored);
    void releaseEqualValues();

    // Sound as a whole.
    void applyMacros();
    void randomize();
    const void* writeState(int& length);
    bool readState(const void* bytes, int length);
    bool setShaper(int slot, const std::string& name);
    bool setMorphData(int key, const void* bytes, int length);
    bool preview(const void* path, int length);
    void presetChanged();
    void stateChanged();  // by something that is no parameter: a session has to be saved
    void refreshAll();

    const std::thread::id thread_ = std::this_thread::get_id();
    Zelk* synth_ = nullptr;
    ZelkFXGroup* effects_ = nullptr;
    std::vector<const kxParameter*> followers_, reverbValues_;  // of the effects, in the order of their tables
    // Their types change.
    ParameterRecord delayTime_ = Zov::Spectral::parameterRecords()[Zov::Spectral::DelayTime];
    ParameterRecord modRate_ = Zov::Spectral::parameterRecords()[Zov::Spectral::ModRate];

    std::atomic<bool> loading_{false};  // a preset is on its way: nothing moves by itself
    std::array<float, Zov::Spectral::ParameterCount> shownOffsets_{};

    MorphBlock morph_;  // the interface thread's, at a fixed place for the displays
    Zov::Spectral::MorphSegments segments_{morph_};
    RtPublished<const MorphBlock> published_{std::make_unique<const MorphBlock>()};
    Zov::Spectral::MorphTravel travel_;
    std::atomic<bool> morphMoved_{false};
    Relaxed<float> wheel_ = 0.5f;

    std::vector<char> state_;  // as last answered
    Answers answers_;
};
