#include "engine/core/N4MidiPart.h"

namespace Zov::N4 {

using namespace zovPlugin;

void N4Part::process(float* const*, float* const*, int, int& flags, int) {
    if (!(flags & ProcessFlags::InputSilent)) flags &= ~ProcessFlags::OutputSilent;
}

N4MidiPart::N4MidiPart(kxDSP* owner, kxStreamInfo* stream) : kxDSP(owner, stream), context_(patchContext(owner)) {}

bool N4MidiPart::setData(int key, const void* bytes, int) {
    if (key != PatchKey::PartEntry) return false;
    entry_.store(static_cast<const PartEntry*>(bytes), std::memory_order_release);
    return true;
}

bool N4MidiPart::midiIn(MidiEvent& event) {
    const PartEntry* const self = entry();
    if (!self) return false;
    forEachChild(*self, [&](const PartEntry& child) { context_->patch->sendMidi(child, event); });
    return true;
}

void N4MidiPart::send(int status, int data1, int data2) {
    MidiEvent event = midiMessage(status, data1, data2);
    if (status == MidiEvent::NoteStart) event.gain = 1;
    N4MidiPart::midiIn(event);
}

int N4MidiPart::childCount() const {
    int count = 0;
    if (const PartEntry* const self = entry()) forEachChild(*self, [&](const PartEntry&) { ++count; });
    return count;
}

void N4MidiPart::sendToChild(int index, MidiEvent& event) {
    const PartEntry* const self = entry();
    if (!self) return;
    int place = 0;
    forEachChild(*self, [&](const PartEntry& child) {
        const PartRecord& record = *child.record;
        if (place++ == index && child.below == 0 && record.module &&
            record.bypassState.load(std::memory_order_acquire) == PartRecord::Running)
            record.module->midiIn(event);
    });
}

void N4MidiPart::process(float* const*, float* const* out, int frames, int& flags, int offset) {
    const PartEntry* const self = entry();
    if (!self) return;
    constexpr int silence = ProcessFlags::InputSilent | ProcessFlags::OutputSilent;
    int childFlags = flags;
    forEachChild(*self,
                 [&](const PartEntry& child) { context_->patch->renderPart(out, frames, childFlags, offset, child); });
    const bool sounded = !(childFlags & ProcessFlags::InputSilent);
    flags = (childFlags & ~silence) | (flags & silence);
    if (sounded) flags &= ~ProcessFlags::OutputSilent;
}

}  // namespace Zov::N4
