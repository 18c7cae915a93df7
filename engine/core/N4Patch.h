// A patch: a tree of named parts, rendered one after the other into the same buffers.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "engine/core/HeldNotes.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/PartRecord.h"

namespace Zov::N4 {

// The audio thread renders, and hands in MIDI and transport notices. Parts are inserted, removed and read from XML on
// other threads, one at a time; that never disturbs a block that is being rendered. Parameters may be set by any
// thread.
class N4Patch : public kxDSP, public kxPartHost {
public:
    static constexpr int channelCount = SurroundChannel::Count;

    N4Patch(N4Instance& owner, kxStreamInfo* stream);
    ~N4Patch() override;

    // Parts.
    int partCount() const;
    kxDSP* part(int index) const;  // null outside the patch and for a part of unknown type
    int insertPart(int index, const XmlElement& part, std::string* message = nullptr);  // its index
    bool removePart(int index);                                                         // with its sub-tree
    int partIndex(const kxDSP* part) const override;
    float partParameterValue(int part, int index) const override;
    void setPartParameter(int part, int index, float value);

    // Replaces everything. False, with nothing changed, when the element isn't a patch; what can't be used in it is
    // left out and told in the message.
    bool read(const XmlElement& patch, std::string* message = nullptr);
    XmlElement write() const;

    // For modules that run their children themselves; audio thread.
    // Renders one entry with what stands below it, in place in `channelCount` buffers.
    void renderPart(float* const* channels, int frames, int& flags, int offset, const PartEntry& entry);
    // Hands the event to an entry when its kind and the solo switches let it through.
    void sendMidi(const PartEntry& entry, MidiEvent& event);
    static void setBypassed(const PartEntry& entry, bool bypassed) { entry.record->bypassed = bypassed; }
    // The buffers of output bus 0..31 for this block; bus 0 and every bus that leads nowhere are the main outputs.
    float* const* selectOutputBuffers(int bus, int channels);

    const HeldNotes& heldNotes() const { return heldNotes_; }
    N4PatchContext& context() { return context_; }

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    void setChildParameter(zovPlugin::IDSPInterface* child, int index, float value) override;
    bool prepare(kxStreamInfo* stream) override;
    void tempoChanged(int flags, double jump) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    void setParameter(int index, float value) override;
    bool midiIn(MidiEvent& event) override;
    void pollObserver() override;
    bool isPart() const override { return false; }
    kxPartHost* partHost() override { return this; }
    N4Patch* patch() override { return this; }

private:
    N4PatchContext context_;
    HeldNotes heldNotes_;
};

}  // namespace Zov::N4
