// Any bytes as an audio file for the wave shapers: what is taken must come back with the state.
#include <cstdlib>

#include "synth/StateBlock.h"
#include "tests/engine/content/makeAudio.h"

using namespace Zov::Spectral;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static std::string bytes;
    if (size == 0) return 0;
    const char* const names[] = {"a.wav", "a.aif", "a.caf", "a.w64"};
    bytes.assign(reinterpret_cast<const char*>(data) + 1, size - 1);
    N4FileOpenHook = [](const char*, bool) -> N4File* { return new MemoryFile(bytes); };
    StateBlock state;
    state.waves[0] = loadWave(names[data[0] % 4]);
    if (!state.waves[0]) return 0;
    if (!(state.waves[0]->gain > 0 && state.waves[0]->gain < 1e6f)) std::abort();
    for (auto& shaper : state.shapers) shaper = "None";
    const auto written = state.write();
    const auto again = StateBlock::read(written);
    if (!again || !again->waves[0] || again->waves[0]->levels != state.waves[0]->levels) std::abort();
    return 0;
}
