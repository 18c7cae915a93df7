// Tools: they add partials, or weigh each against the others.
#include "synth/modules/groups.h"
#include "synth/modules/spectrumTools.h"

namespace Zov::Spectral {
namespace {

void adder(const ModuleMoment& t, Spectrum& s) {
    const float slope = 2 * t.adjust[0], first = 1 + 63 * t.adjust[1] * t.adjust[1];
    // The flatter the slope, the more partials add up.
    const float even = evenLevel(heardPartials(t, s));
    const float level = t.loudness * t.main * t.main * powerOf(even, std::max(1 - slope, 0.0f));
    for (int i = 0; i < s.count; ++i)
        s.level[i] += level * exp2Of(-slope * harmonic.log2[i]) * clamp01(harmonic.number[i] - first + 1);
}

void constant(const ModuleMoment& t, Spectrum& s) {
    const float highest = heardPartials(t, s) - 1;
    const float from = highest * t.adjust[0] * t.adjust[0], to = highest * t.adjust[1] * t.adjust[1];
    const float first = std::min(from, to) + 1, last = std::min(std::max(from, to) + 1, static_cast<float>(s.count));
    const float level = t.loudness * t.main * t.main * evenLevel(last - first + 1) * 1.5f;
    for (int i = 0; i < s.count; ++i)
        s.level[i] = level * clamp01(harmonic.number[i] - first + 1) * clamp01(last - harmonic.number[i] + 1);
}

void enhancer(const ModuleMoment& t, Spectrum& s) {
    float means[Spectrum::size];
    neighbourMeans(s, 1 + 15 * t.adjust[0], means);
    const float before = powerOfLevels(s), amount = 3 * t.main;
    for (int i = 0; i < s.count; ++i) {
        const float contrast = amount * log2Of((s.level[i] + 1e-9f) / (means[i] + 1e-9f));
        s.level[i] *= exp2Of(std::min(contrast, 3.0f));
    }
    const float keep = std::sqrt((before + 1e-20f) / (powerOfLevels(s) + 1e-20f));
    for (int i = 0; i < s.count; ++i) s.level[i] *= keep;
}

void clip(const ModuleMoment& t, Spectrum& s) {
    const float before = powerOfLevels(s);
    const float ceiling = largestLevel(s) * exp2Of(-9 * (1 - t.main));
    for (int i = 0; i < s.count; ++i) s.level[i] = s.level[i] < ceiling ? s.level[i] : ceiling;
    const float after = powerOfLevels(s);
    const float makeUp = powerOf((before + 1e-20f) / (after + 1e-20f), 0.35f * t.adjust[0]);
    for (int i = 0; i < s.count; ++i) s.level[i] *= makeUp;
}

void threshold(const ModuleMoment& t, Spectrum& s) {
    const float lowest = largestLevel(s) * exp2Of(-8 * (1 - t.main)) + 1e-12f;
    const float steepness = 8 * exp2Of(-4 * t.adjust[0]);
    for (int i = 0; i < s.count; ++i) {
        const float below = std::min(log2Of(s.level[i] / lowest + 1e-9f), 0.0f);
        s.level[i] *= exp2Of(steepness * below);
    }
}

void noise(const ModuleMoment& t, Spectrum& s) {
    const float amount = t.main, first = 1 + 63 * t.adjust[1] * t.adjust[1];
    float& time = t.memory[0];
    time += t.tick * 0.2f * exp2Of(7.9658f * t.adjust[0]);
    for (int i = 0; i < s.count; ++i) {
        const std::uint32_t own = t.seed + static_cast<std::uint32_t>(i) * 4099u;
        const float swing = 2 * wander(own, time + 32 * hash01(own + 7)) - 1;
        s.level[i] *= 1 + amount * swing * clamp01(harmonic.number[i] - first + 1);
    }
}

void discreteAdder(const ModuleMoment& t, Spectrum& s) {
    const float spacing = 1 + 31 * t.adjust[1] * t.adjust[1];
    const int count = 1 + static_cast<int>(31 * t.adjust[2] + 0.5f);
    const float level = t.loudness * t.main * t.main * evenLevel(static_cast<float>(count));
    float place = 63 * t.adjust[0] * t.adjust[0];
    for (int k = 0; k < count && place < static_cast<float>(s.count - 1); ++k, place += spacing) {
        const int i = static_cast<int>(place);
        const float next = clamp01((place - static_cast<float>(i) - 0.5f) * 4 + 0.5f);  // a quick blend
        s.level[i] += level * (1 - next);
        s.level[i + 1] += level * next;
    }
}

const ModuleKind kinds[] = {
    {"Adder",
     ModuleKind::Tools,
     {{"Level", &percentControl, 0.6f, "Adds partials of this level"},
      {"Slope", &percentControl, 0.4f, "From equally loud to falling steeply"},
      {"Start", &percentControl, 0.2f, "The first partial that is added to, 1 to 64"}},
     shape<adder>},
    {"Constant",
     ModuleKind::Tools,
     {{"Level", &percentControl, 0.7f, "Replaces the sound with equally loud partials"},
      {"Start", &percentControl, 0, "The first of them"},
      {"End", &percentControl, 0.3f, "The last of them"}},
     shape<constant>},
    {"Enhancer",
     ModuleKind::Tools,
     {{"Amount", &percentControl, 0.5f, "Raises peaks and lowers valleys of the spectrum"},
      {"Width", &percentControl, 0.3f, "How wide a peak may be"}},
     shape<enhancer>},
    {"Clip",
     ModuleKind::Tools,
     {{"Ceiling", &percentControl, 0.5f, "No partial gets louder; the lower, the more even the spectrum"},
      {"Makeup", &percentControl, 0.8f, "Gives back the volume that was lost"}},
     shape<clip>},
    {"Threshhold",
     ModuleKind::Tools,
     {{"Level", &percentControl, 0.5f, "Takes partials that are softer than this"},
      {"Soft", &percentControl, 0.2f, "Lowers them gently instead"}},
     shape<threshold>},
    {"Noise",
     ModuleKind::Tools,
     {{"Amount", &percentControl, 0.7f, "Each partial's volume wanders by chance"},
      {"Speed", &percentControl, 0.5f, "How fast, from slow waves to a rough noise"},
      {"Start", &percentControl, 0, "The first partial that wanders"}},
     shape<noise>,
     1},
    {"Discrete Adder",
     ModuleKind::Tools,
     {{"Level", &percentControl, 0.6f, "Adds single partials of this level"},
      {"Partial", &percentControl, 0.3f, "Place of the first one, 1 to 64"},
      {"Spacing", &percentControl, 0.3f, "Distance to the next"},
      {"Count", &percentControl, 0.1f, "How many, 1 to 32"}},
     shape<discreteAdder>},
};

}  // namespace

std::span<const ModuleKind> toolModules() {
    return kinds;
}

}  // namespace Zov::Spectral
