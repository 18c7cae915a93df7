// Reads any text as a patch and plays it; whatever can be read must be written and read again alike.
#include <cstdlib>
#include <string_view>

#include "engine/core/N4Instance.h"
#include "engine/core/N4MidiPart.h"
#include "engine/core/registry.h"

using namespace Zov::N4;

namespace {

void registerParts() {
    const auto createGroup = [](kxDSP* owner, kxStreamInfo* stream) -> kxDSP* { return new N4MidiPart(owner, stream); };
    addModuleCreator("Group", createGroup, GroupModule);
}

void play(N4Instance& instance) {
    static float left[64], right[64];
    float* const out[] = {left, right};
    for (const int note : {60, 62}) {
        MidiEvent event = midiMessage(MidiEvent::NoteOn, note, 100);
        instance.midiIn(event);
        int flags = zovPlugin::ProcessFlags::ClearOutputs;
        instance.process(nullptr, out, 64, flags, 0);
        instance.pollObserver();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    [[maybe_unused]] static const bool once = (registerParts(), true);
    const auto xml = parseXml({reinterpret_cast<const char*>(data), size});
    if (!xml) return 0;
    kxStreamInfo stream;
    stream.setMaxBlockSize(64);
    N4Instance instance(nullptr, nullptr, &stream);
    N4Patch* const patch = instance.createPatch(*xml);
    if (!patch) return 0;
    const std::string first = writeXml(patch->write());
    play(instance);
    const auto again = parseXml(first);
    if (!again || !patch->read(*again) || writeXml(patch->write()) != first) std::abort();
    play(instance);
    return 0;
}
