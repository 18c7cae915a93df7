// What every fuzz target for audio files does; they differ in the stored inputs that they start from.
#include <cstdlib>

#include "engine/content/BeatAnalysis.h"
#include "engine/content/PitchAnalysis.h"
#include "engine/content/WaveformOverview.h"
#include "tests/engine/content/makeAudio.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace Zov::N4;
    std::string bytes(reinterpret_cast<const char*>(data), size);
    MemoryFile file(bytes);
    const auto sample = readAudioFile(file, "fuzz");
    if (!sample) return 0;

    const auto check = [](bool holds) {
        if (!holds) std::abort();
    };
    check(sample->frames >= 1 && sample->channels >= 1 && sample->channels <= 32);
    check(sample->size() <= 2 * size);
    check(sample->rate >= 1000 && sample->rate <= 1e6f);
    check(sample->rootKey() >= 0 && sample->rootKey() <= 127 && std::abs(sample->fineTune()) < 2);
    check(sample->loopLength >= 0 && sample->loopLength <= sample->loopEnd && sample->loopEnd <= sample->frames);

    // The analyses read every frame.
    const auto& beats = sample->analysis<BeatAnalysis>();
    check(beats.tempo > 0 && beats.positions.size() >= 2);
    sample->analysis<WaveformOverview>();
    if (sample->frames < 20000)
        check(PitchAnalysis::valid(sample->analysis<PitchAnalysis>().entries(), sample->frames, sample->rate));
    return 0;
}
