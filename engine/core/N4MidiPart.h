// Bases of the parts that play or run other parts.
#pragma once

#include "engine/core/N4Patch.h"

namespace Zov::N4 {

// A part that neither makes nor changes sound.
class N4Part : public kxDSP {
public:
    using kxDSP::kxDSP;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
};

// A part with children: what it passes to N4MidiPart::midiIn reaches them at once, at the running sample position.
class N4MidiPart : public kxDSP {
public:
    N4MidiPart(kxDSP* owner, kxStreamInfo* stream);

    bool midiIn(MidiEvent& event) override;  // the part's output: to every child; false before it has joined a patch
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;  // the children
    bool setData(int key, const void* bytes, int length) override;  // subclasses pass on what they don't know

protected:
    // This part's entry, its children behind it; null before it has joined a patch. Audio thread.
    const PartEntry* entry() const { return entry_.load(std::memory_order_acquire); }

    // Audio thread, as midiIn().
    void send(int status, int data1, int data2);  // to every child; a NoteStart gets gain 1
    int childCount() const;                       // changes when parts come and go
    // Whatever is soloed. A child that has children of its own, is bypassed or doesn't exist gets nothing.
    void sendToChild(int index, MidiEvent& event);

    N4PatchContext* context() const { return context_; }

private:
    N4PatchContext* context_;
    std::atomic<const PartEntry*> entry_{nullptr};
};

}  // namespace Zov::N4
