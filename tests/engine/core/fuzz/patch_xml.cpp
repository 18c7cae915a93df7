// Reads any text as a patch and plays it; whatever can be read must be written and read again alike.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string_view>

#include "engine/core/N4Instance.h"
#include "engine/core/N4MidiPart.h"
#include "engine/core/registry.h"
#include "tests/engine/content/makeAudio.h"

using namespace Zov::N4;

namespace {

// Whatever file a patch names is a short sound, and none is written.
N4File* openSound(const char*, bool write) {
    static std::string sound =
        makeAudio({.frames = 4000}, [](int frame, int) { return static_cast<double>(frame % 100) / 100 - 0.5; });
    return write ? nullptr : new MemoryFile(sound);
}

// A patch of each module, with all of its values, in a file of its own.
void writeStarts(const std::filesystem::path& folder) {
    std::filesystem::create_directories(folder);
    kxStreamInfo stream;
    N4Instance instance(nullptr, nullptr, &stream);
    for (const ModuleType& type : moduleTypes()) {
        const std::string part = "<N4Part Type='" + type.name + "'><Content>sound.wav</Content></N4Part>";
        const N4Patch* const patch = instance.createPatch(*parseXml("<N4Patch>" + part + "</N4Patch>"));
        XmlElement start{.name = "N4Patch"};
        start.children.push_back(*patch->write().child("N4Part"));
        std::ofstream(folder / type.name) << writeXml(start);
    }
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

// Called with the program's arguments before any input is read. Where they end with a folder of inputs, one more
// follows.
extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    const auto createGroup = [](kxDSP* owner, kxStreamInfo* stream) -> kxDSP* { return new N4MidiPart(owner, stream); };
    addModuleCreator("Group", createGroup, GroupModule);
    N4FileOpenHook = openSound;
    if (!std::filesystem::is_directory((*argv)[*argc - 1])) return 0;

    static std::string folder = std::string((*argv)[0]) + ".starts";
    static std::vector<char*> arguments(*argv, *argv + *argc);
    writeStarts(folder);
    arguments.insert(arguments.end(), {folder.data(), nullptr});
    *argv = arguments.data();
    ++*argc;
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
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
