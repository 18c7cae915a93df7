// The engine of one plug-in instance: its patches, their shared content, voices and audio input.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "engine/content/content.h"
#include "engine/core/N4Patch.h"
#include "engine/core/N4Voice.h"
#include "engine/core/OutputBuses.h"

namespace Zov::N4 {

// The product's DSP root derives from it.
class N4Instance : public kxDSP {
public:
    // The engine's own settings; a derived root publishes parameters of its own beside them.
    enum Setting : int { NoteOctave, VoiceLimit, SettingCount = 15 };  // the rest is reserved

    // `host` is told and asked what concerns the host; it may be null.
    N4Instance(zov::Node* parent, zovPlugin::IDSPParentInterface* host, zovPlugin::IStreamInfoInterface* stream);
    ~N4Instance() override;

    // User-interface thread. Builds a patch from an N4Patch element and lets it join; null when it isn't one.
    N4Patch* createPatch(const XmlElement& patch, std::string* message = nullptr);
    void releasePatch(N4Patch* patch);  // leaves at once, deleted once the audio thread has let go of it

    void setSetting(int index, float value);  // normalised
    float setting(int index) const { return settings_[index]; }
    void readSettings(const XmlElement& instance);
    XmlElement writeSettings() const;

    zovPlugin::IDSPParentInterface* host() const { return host_; }
    N4PatchContext& context() { return context_; }

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    bool prepare(kxStreamInfo* stream) override;
    void tempoChanged(int flags, double jump) override;
    // With ClearOutputs set the outputs are cleared first, and the flag is set again at the end: the next block's hold
    // nothing either.
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    bool midiIn(MidiEvent& event) override;
    void pollObserver() override;
    bool isPart() const override { return false; }
    N4Instance* instance() override { return this; }

private:
    struct PatchList {
        std::vector<N4Patch*> patches;
        std::vector<N4Patch*> leaving;     // whose voices the audio thread has to free
        std::atomic<bool> entered{false};  // it has, and uses this list
    };
    using PatchReader = RtPublished<PatchList>::Reader;

    void publish(std::vector<N4Patch*> patches);
    void takeHostInput(float* const* in, float* const* out, int frames, int offset);
    void render(float* const* in, float* const* out, int frames, bool clear, int offset);

    zovPlugin::IDSPParentInterface* host_;
    content::Store content_;
    N4VoicePool voices_;
    OutputBuses outputs_;
    HostInputBlock hostInput_;
    std::vector<float> silence_, inputCopies_;
    N4PatchContext context_;
    std::array<Relaxed<float>, SettingCount> settings_;
    int maxBlockSize_ = 0;

    RtPublished<PatchList> patches_;
    std::vector<N4Patch*> leaving_;  // patches that left, until the audio thread has let go of them
};

}  // namespace Zov::N4
