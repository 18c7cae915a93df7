// Filtering modules: gain by frequency, by harmonic or by time. They read each partial's true place, ratio times
// fundamental, so that a second tone is filtered like the first.
#include "synth/modules/groups.h"
#include "synth/modules/spectrumTools.h"

namespace Zov::Spectral {
namespace {

const kxParameterTypeString slopes{"12|24|36|48"};  // dB an octave
const kxParameterTypeString seeds{"1|2|3|4|5|6|7|8|9|10|11|12|13|14|15|16"};

constexpr float keyCentre = 261.63f;  // Hz; where key tracking changes nothing

// What a ratio has to be multiplied with to become a frequency over the filter's, which the main control moves from
// `lowest` to 20 kHz.
float ratioToCutoff(const ModuleMoment& t, float keytrack, float lowest) {
    const float octaves = t.main * log2Of(20000 / lowest);
    return t.fundamental / (lowest * exp2Of(octaves + keytrack * log2Of(t.fundamental / keyCentre)));
}

float resonanceOf(float x) {
    return 0.7071f * exp2Of(4.3f * x);
}  // quality 0.7..14

enum class Pass { Low, High };

// The first 12 dB carry the resonance; up to three stages without one steepen the slope.
template <Pass pass>
void cut(const ModuleMoment& t, Spectrum& s) {
    // A high-pass does nothing below the notes: it starts where they do, the more so the closer it follows them.
    const float lowest = pass == Pass::Low ? 20 : 60 * exp2Of(1.66f * t.adjust[2]);
    const float toCutoff = ratioToCutoff(t, t.adjust[2], lowest);
    const float damping = 1 / resonanceOf(t.adjust[0]);
    const float level = 1 - 0.4f * t.adjust[0];
    const int stages = slopes.stepOf(t.adjust[1]);
    const bool odd = stages & 1, twice = stages & 2;
    for (int i = 0; i < s.count; ++i) {
        const float w = s.ratio[i] * toCutoff, w2 = w * w + 1e-9f;
        const float u = pass == Pass::Low ? w2 : 1 / w2;
        const float resonant = (1 - u) * (1 - u) + damping * damping * u;
        const float flat = 1 / (1 + u * u);
        s.level[i] *= level * std::sqrt((odd ? flat : 1) / resonant) * (twice ? flat : 1);
    }
}

void bandpass(const ModuleMoment& t, Spectrum& s) {
    const float toCutoff = ratioToCutoff(t, t.adjust[2], 20), damping = 1 / resonanceOf(t.adjust[0]);
    const int stages = slopes.stepOf(t.adjust[1]);
    const bool odd = stages & 1, twice = stages & 2;
    for (int i = 0; i < s.count; ++i) {
        const float w = s.ratio[i] * toCutoff, w2 = w * w + 1e-9f;
        const float passed = damping * damping * w2;
        const float power = passed / ((1 - w2) * (1 - w2) + passed);
        s.level[i] *= std::sqrt(odd ? power * power : power) * (twice ? power : 1);
    }
}

void comb(const ModuleMoment& t, Spectrum& s) {
    const float spacing = 20 * exp2Of(8.96578f * t.main + t.adjust[2] * log2Of(t.fundamental / keyCentre));
    const float turns = t.fundamental / spacing / 2, depth = t.adjust[0], sharp = 1 + 15 * t.adjust[1];
    for (int i = 0; i < s.count; ++i) {
        const float tooth = std::abs(sineOf(s.ratio[i] * turns + 0.25f));
        s.level[i] *= 1 - depth + depth * powerOf(tooth + 1e-6f, sharp);
    }
}

void bandEQ(const ModuleMoment& t, Spectrum& s) {
    const float toCentre = ratioToCutoff(t, t.adjust[2], 60);
    const float octaves = 8 * t.adjust[0] - 4;  // of level: 24 dB
    const float narrow = 1 / (0.1f * exp2Of(4.907f * t.adjust[1]));
    for (int i = 0; i < s.count; ++i) {
        const float distance = log2Of(s.ratio[i] * toCentre + 1e-9f) * narrow;
        s.level[i] *= exp2Of(octaves * exp2Of(-std::min(distance * distance, 100.0f)));
    }
}

void decay(const ModuleMoment& t, Spectrum& s) {
    const float rate = 1.442695f * t.seconds / (0.05f * exp2Of(8.6439f * t.main));  // in halvings
    const float d = 2 * t.adjust[0] - 1, bend = 1.5f * d * std::abs(d), floor = t.adjust[1] * t.adjust[1];
    for (int i = 0; i < s.count; ++i) {
        const float left = exp2Of(-rate * exp2Of(bend * log2Of(s.ratio[i])));
        s.level[i] *= left > floor ? left : floor;
    }
}

void linearLowpass(const ModuleMoment& t, Spectrum& s) {
    const float last = 1 + (heardPartials(t, s) - 1) * t.main * t.main,
                slope = 1 / (1 + 128 * t.adjust[0] * t.adjust[0]);
    for (int i = 0; i < s.count; ++i) s.level[i] *= clamp01((last - s.ratio[i]) * slope + 1);
}

// The band leaves at one end of nine octaves and comes in at the other.
void movingFilter(const ModuleMoment& t, Spectrum& s) {
    constexpr float range = 9;
    const float speed = 2 * t.adjust[1] - 1;
    float& travelled = t.memory[0];
    travelled += 4 * speed * std::abs(speed) * t.tick / range;
    travelled -= std::floor(travelled);
    const float centre = travelled + t.main, narrow = 1.2f * exp2Of(3.3f * t.adjust[0]) * range;
    const float depth = t.adjust[2];
    for (int i = 0; i < s.count; ++i) {
        const float turns = log2Of(s.ratio[i] + 1e-9f) / range - centre;
        const float distance = (turns - std::floor(turns + 0.5f)) * narrow;
        s.level[i] *= 1 - depth + depth * exp2Of(-std::min(distance * distance, 100.0f));
    }
}

void brenn(const ModuleMoment& t, Spectrum& s) {
    const float heat = 15 * t.main * t.main, sparse = 0.92f - 0.7f * t.adjust[0];
    float& time = t.memory[0];
    time += t.tick * 0.1f * exp2Of(7.6f * t.adjust[1]);
    const auto seed = static_cast<std::uint32_t>(seeds.stepOf(t.adjust[2])) * 65537u;
    for (int i = 0; i < s.count; ++i) {
        const std::uint32_t own = seed + static_cast<std::uint32_t>(i) * 4099u;
        const float flame = clamp01((wander(own, time + 32 * hash01(own + 7)) - sparse) / (1 - sparse));
        s.level[i] *= 1 + heat * flame * flame;
    }
}

constexpr ModuleControl resoControl = {"Reso", &percentControl, 0.2f, "Emphasis around the cutoff"};
constexpr ModuleControl slopeControl = {"Slope", &slopes, 1.0f / 3, "Steepness in dB an octave"};
constexpr ModuleControl keytrackControl = {"Keytrk", &percentControl, 0.5f, "How far it follows the keyboard"};

const ModuleKind kinds[] = {
    {"Lowpass Filter",
     ModuleKind::Filtering,
     {{"Cutoff", &percentControl, 0.6f, "Takes what lies above, from 20 Hz to 20 kHz"},
      resoControl,
      slopeControl,
      keytrackControl},
     shape<cut<Pass::Low>>},
    {"Highpass Filter",
     ModuleKind::Filtering,
     {{"Cutoff", &percentControl, 0.5f, "Takes what lies below, from 60 Hz to 20 kHz"},
      resoControl,
      slopeControl,
      keytrackControl},
     shape<cut<Pass::High>>},
    {"Bandpass Filter",
     ModuleKind::Filtering,
     {{"Center", &percentControl, 0.55f, "The frequency that passes, from 20 Hz to 20 kHz"},
      {"Reso", &percentControl, 0.1f, "Narrows the band"},
      slopeControl,
      keytrackControl},
     shape<bandpass>},
    {"Comb Filter",
     ModuleKind::Filtering,
     {{"Spacing", &percentControl, 0.6f, "Distance of the teeth, from 20 Hz to 10 kHz"},
      {"Depth", &percentControl, 0.8f, "How deep the gaps between them are"},
      {"Sharp", &percentControl, 0.1f, "Narrows the teeth"},
      {"Keytrk", &percentControl, 1, "How far it follows the keyboard"}},
     shape<comb>},
    {"Band EQ",
     ModuleKind::Filtering,
     {{"Freq", &percentControl, 0.6f, "Centre of the band, from 60 Hz to 20 kHz"},
      {"Gain", &bipolarControl, 0.75f, "Raises or lowers it by up to 24 dB"},
      {"Width", &percentControl, 0.5f, "Width of the band, up to three octaves"},
      {"Keytrk", &percentControl, 0, "How far it follows the keyboard"}},
     shape<bandEQ>},
    {"Decay",
     ModuleKind::Filtering,
     {{"Time", &percentControl, 0.4f, "How fast the partials die away, from 50 ms to 20 s"},
      {"Damping", &bipolarControl, 0.8f, "Right: high partials die first. Left: low ones"},
      {"Floor", &percentControl, 0, "What remains in the end"}},
     shape<decay>},
    {"Linear Lowpass",
     ModuleKind::Filtering,
     {{"Cutoff", &percentControl, 0.4f, "The last partial that passes, from the fundamental to the highest"},
      {"Slope", &percentControl, 0.3f, "From a hard edge to a long slope"}},
     shape<linearLowpass>},
    {"Moving Filter",
     ModuleKind::Filtering,
     {{"Position", &percentControl, 0.3f, "Where in the spectrum the band starts"},
      {"Reso", &percentControl, 0.3f, "Narrows the band"},
      {"Speed", &bipolarControl, 0.7f, "How fast it rises or falls, round and round"},
      {"Depth", &percentControl, 0.9f, "How much is taken outside of the band"}},
     shape<movingFilter>,
     1},
    {"Brenn",
     ModuleKind::Filtering,
     {{"Heat", &percentControl, 0.6f, "Height of the flames: partials that flare up by chance"},
      {"Peaks", &percentControl, 0.4f, "How many burn at a time"},
      {"Speed", &percentControl, 0.4f, "How fast they flicker"},
      {"Seed", &seeds, 0, "Another fire"}},
     shape<brenn>,
     1},
};

}  // namespace

std::span<const ModuleKind> filteringModules() {
    return kinds;
}

}  // namespace Zov::Spectral
