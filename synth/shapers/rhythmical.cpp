// Rhythmical shapers: patterns in time with the song.
#include "synth/shapers/groups.h"
#include "synth/shapers/spectrumTools.h"

namespace Zov::Spectral {
namespace {

const kxParameterTypeString speeds{"1/4|1/8|1/8T|1/16|1/16T|1/32"};
constexpr float stepBeats[] = {1, 0.5f, 1.0f / 3, 0.25f, 1.0f / 6, 0.125f};
const kxParameterTypeString numbers{"1|2|3|4|5|6|7|8|9|10|11|12|13|14|15|16"};

// Levels of sixteen steps, 0..9.
constexpr const char* phrases[16] = {
    "9090909090909090", "9009009009009090", "9000900090009000", "9060906090609060",
    "9030609030609030", "9900990099009900", "9053905390539053", "0090009000900090",
    "9876543298765432", "2345678923456789", "9009009090090090", "9040094009400940",
    "9990999099909990", "9000009000900090", "9070503090705030", "9093909690939099",
};

constexpr float edgeSeconds = 0.004f;  // from silence to full level; a quicker step ticks on a bass note

struct Step {
    std::uint32_t number;
    float position;  // 0..1 within it
};

Step stepAt(const ShaperMoment& t, float speed) {
    const double place = t.beat / stepBeats[speeds.stepOf(speed)] + 1e-6;
    const double whole = std::floor(place);
    return {static_cast<std::uint32_t>(static_cast<std::int64_t>(whole)), static_cast<float>(place - whole)};
}

void phrase(const ShaperMoment& t, Spectrum& s) {
    const Step step = stepAt(t, t.adjust[1]);
    const float set = static_cast<float>(phrases[numbers.stepOf(t.adjust[2])][step.number % 16] - '0') / 9;
    const float fall = exp2Of(-10 * t.adjust[0] * t.adjust[0] * step.position);
    const float aim = 1 - t.main + t.main * set * set * fall, stride = t.tick / edgeSeconds;
    const float level = t.seconds > 0 ? std::clamp(aim, t.memory[0] - stride, t.memory[0] + stride) : aim;
    t.memory[0] = level;
    for (int i = 0; i < s.count; ++i) s.level[i] *= level;
}

struct Drops {
    float aims[Spectrum::size], levels[Spectrum::size];
    float lastStep;  // its number plus 1; 0 when the note begins
};

void randomDrops(const ShaperMoment& t, Spectrum& s) {
    const Step step = stepAt(t, t.adjust[1]);
    Drops& drops = memoryOf<Drops>(t);
    const auto mark = static_cast<float>(step.number % 65536 + 1);
    const bool strike = drops.lastStep != mark;
    drops.lastStep = mark;

    // Decay to a tenth takes from 20 ms to 2 s.
    const float fall = exp2Of(-3.32193f * t.tick / (0.02f * exp2Of(6.6439f * t.adjust[0])));
    const float density = t.main * t.main, stride = t.tick / edgeSeconds;
    const std::uint32_t seed = t.seed + step.number * 8191u;
    for (int i = 0; i < s.count; ++i) drops.aims[i] *= fall;
    if (strike)
        for (int i = 0; i < s.count; ++i)
            if (hash01(seed + static_cast<std::uint32_t>(i) * 13u) < density) drops.aims[i] = 1;

    // Drops are up to 6 dB louder than the steady sound, the more so the fewer there are.
    const float rest = restOf(t.adjust[2], 3), height = (1 - rest) * (2 - density);
    for (int i = 0; i < s.count; ++i) {
        const float risen = drops.levels[i] + stride, aim = drops.aims[i];
        drops.levels[i] = risen < aim ? risen : aim;
        s.level[i] *= rest + height * drops.levels[i];
    }
}

const kxParameterTypeExp dropDecay{0.02f, 2, nullptr, "s"};

const Shaper kinds[] = {
    {"Phrase",
     Shaper::Rhythmical,
     {{"Depth", &percentControl, 0.8f, "How far the phrase shapes the volume"},
      {"Decay", &percentControl, 0.17f, "Lets each step die away"},
      {"Speed", &speeds, 0.6f, "Length of a step"},
      {"Phrase", &numbers, 0, "One of sixteen rhythms"}},
     shape<phrase>,
     1},
    {"Random Drops",
     Shaper::Rhythmical,
     {{"Density", &percentControl, 0.6f, "How many partials are struck at each step"},
      {"Decay", &dropDecay, 0.65f, "How long they ring, from 20 ms to 2 s"},
      {"Speed", &speeds, 0.6f, "Length of a step"},
      {"Mix", &percentControl, 0.85f, "From the steady sound to the drops alone"}},
     shape<randomDrops>,
     floatsOf<Drops>},
};

}  // namespace

std::span<const Shaper> rhythmicalShapers() {
    return kinds;
}

}  // namespace Zov::Spectral
