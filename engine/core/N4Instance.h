// The engine of one plug-in instance: its patches, their shared content, voices and audio input.
#pragma once

#include <memory>
#include <vector>

#include "engine/core/N4Patch.h"
#include "engine/core/N4Voice.h"

namespace Zov::N4 {

// The product's DSP root derives from it. Blocks are at most as long as the stream information says.
class N4Instance : public kxDSP {
public:
    // `host` is told and asked what concerns the host; it may be null.
    N4Instance(zov::Node* parent, zovPlugin::IDSPParentInterface* host, zovPlugin::IStreamInfoInterface* stream);
    ~N4Instance() override;

    // User-interface thread. Builds a patch from an N4Patch element and lets it join; null when it isn't one.
    N4Patch* createPatch(const XmlElement& patch, std::string* message = nullptr);
    void releasePatch(N4Patch* patch);  // leaves at once, deleted once the audio thread has left it

    zovPlugin::IDSPParentInterface* host() const { return host_; }
    N4PatchContext& context() { return context_; }

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    bool prepare(kxStreamInfo* stream) override;
    void tempoChanged(int flags, double jump) override;
    // With ClearOutputs set the outputs are cleared first and the flag is left set: the next block's hold nothing
    // either.
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    void setParameter(int index, float value) override;
    bool midiIn(MidiEvent& event) override;
    void pollObserver() override;
    bool isPart() const override { return false; }
    N4Instance* instance() override { return this; }

private:
    zovPlugin::IDSPParentInterface* host_;
    N4PatchContext context_;
};

}  // namespace Zov::N4
