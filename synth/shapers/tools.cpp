// Tools: they add partials, or weigh each against the others.
#include "synth/shapers/groups.h"
#include "synth/shapers/spectrumTools.h"

namespace Zov::Spectral {
namespace {

// The place, 0..63, that a control picks.
float placeOf(const ShaperMoment& t, const Spectrum& s, float x) {
    return heardPlace(t, s, 63 * x * x, 63);
}

// 0 for the partials below the place, 1 from there on.
float shareFrom(float place, int i) {
    return clamp01(static_cast<float>(i + 1) - place);
}

void adder(const ShaperMoment& t, Spectrum& s) {
    const float slope = t.adjust[0] * (1 + t.adjust[0]) / 2, first = placeOf(t, s, t.adjust[1]);
    // The flatter the slope, the more partials add up.
    const float even = evenLevel(heardPartials(t, s));
    const float level = t.loudness * 1.5f * t.main * powerOf(even, 1 - slope / 2);
    for (int i = 0; i < s.count; ++i) s.level[i] += level * exp2Of(-slope * harmonic.log2[i]) * shareFrom(first, i);
}

void constant(const ShaperMoment& t, Spectrum& s) {
    const float highest = heardPartials(t, s) - 1;
    const float from = highest * t.adjust[0] * t.adjust[0], to = highest * t.adjust[1] * t.adjust[1];
    const float first = std::min(from, to) + 1, last = std::min(std::max(from, to) + 1, static_cast<float>(s.count));
    const float level = t.loudness * t.main * t.main * evenLevel(last - first + 1) * 1.5f;
    for (int i = 0; i < s.count; ++i)
        s.level[i] = level * clamp01(harmonic.number[i] - first + 1) * clamp01(last - harmonic.number[i] + 1);
}

void enhancer(const ShaperMoment& t, Spectrum& s) {
    float means[Spectrum::size];
    neighbourMeans(s, 1 + 15 * t.adjust[0], means);
    const float before = powerOfLevels(s), amount = 3 * t.main;
    for (int i = 0; i < s.count; ++i) {
        const float contrast = amount * log2Of((s.level[i] + 1e-9f) / (means[i] + 1e-9f));
        s.level[i] *= exp2Of(std::min(contrast, 3.0f));
    }
    restorePower(s, before, 1);
}

void clip(const ShaperMoment& t, Spectrum& s) {
    const float before = powerOfLevels(s);
    const float ceiling = largestLevel(s) * exp2Of(-9 * (1 - t.main));
    for (int i = 0; i < s.count; ++i) s.level[i] = s.level[i] < ceiling ? s.level[i] : ceiling;
    restorePower(s, before, t.adjust[0]);
}

// Of the partials up to a ratio.
float smallestLevel(const Spectrum& s, float highest) {
    float lanes[16];
    std::fill_n(lanes, 16, s.level[0]);
    for (int i = 0; i < s.count; i += 16)
        for (int k = 0; k < 16; ++k) {
            const float level = s.level[i + k];
            lanes[k] = (s.ratio[i + k] <= highest) & (level < lanes[k]) ? level : lanes[k];
        }
    return *std::min_element(lanes, lanes + 16);
}

// The level goes from the softest partial that is heard, at most 54 dB down, to the loudest.
void threshold(const ShaperMoment& t, Spectrum& s) {
    const float loudest = largestLevel(s) + 1e-12f;
    const float range = std::max(smallestLevel(s, heardPartials(t, s)) / loudest, 1.0f / 512);
    const float lowest = loudest * powerOf(range, 1 - t.main);
    const float steepness = 8 * exp2Of(-4 * t.adjust[0]);
    for (int i = 0; i < s.count; ++i) {
        const float below = std::min(log2Of(s.level[i] / lowest + 1e-9f), 0.0f);
        s.level[i] *= exp2Of(steepness * below);
    }
}

void noise(const ShaperMoment& t, Spectrum& s) {
    const float amount = t.main, first = placeOf(t, s, t.adjust[1]);
    float walks[Spectrum::size];
    memoryOf<Walks>(t).advance(s, t.seed, t.tick * 0.2f * exp2Of(7.9658f * t.adjust[0]), walks);
    for (int i = 0; i < s.count; ++i) s.level[i] *= 1 + amount * (2 * walks[i] - 1) * shareFrom(first, i);
}

void discreteAdder(const ShaperMoment& t, Spectrum& s) {
    // Spacing and count share what room there is above the first partial.
    float place = placeOf(t, s, t.adjust[0]);
    const float room = std::max(0.9f * heardPartials(t, s) - 1 - place, 1.0f);
    const float spacing = 1 + (std::min(room, 32.0f) - 1) * t.adjust[1] * t.adjust[1];
    const float count = 1 + std::min(room / spacing, 31.0f) * t.adjust[2];
    const float full = t.loudness * 1.5f * t.main * evenLevel(count);
    for (float left = count; left > 0 && place < static_cast<float>(s.count - 1); --left, place += spacing) {
        const float level = full * std::min(left, 1.0f);
        const int i = static_cast<int>(place);
        const float next = clamp01((place - static_cast<float>(i) - 0.5f) * 4 + 0.5f);  // a quick blend
        s.level[i] += level * (1 - next);
        s.level[i + 1] += level * next;
    }
}

const kxParameterTypeFloat ceilingType{-54.2f, 0, "%.1f", "dB"};  // below the loudest partial
const kxParameterTypeExp noiseSpeed{0.2f, 50, nullptr, "Hz"};

const Shaper kinds[] = {
    {"Adder",
     Shaper::Tools,
     {{"Level", &percentControl, 0.65f, "Adds partials of this level"},
      {"Slope", &percentControl, 0.25f, "From equally loud to falling like a sawtooth"},
      {"Start", &percentControl, 0.2f, "The first partial that is added to, 1 to 64"}},
     shape<adder>},
    {"Constant",
     Shaper::Tools,
     {{"Level", &percentControl, 0.85f, "Replaces the sound with equally loud partials"},
      {"Start", &percentControl, 0, "The first of them"},
      {"End", &percentControl, 0.3f, "The last of them"}},
     shape<constant>},
    {"Enhancer",
     Shaper::Tools,
     {{"Amount", &percentControl, 0.5f, "Raises peaks and lowers valleys of the spectrum"},
      {"Width", &percentControl, 0.3f, "How wide a peak may be"}},
     shape<enhancer>},
    {"Clip",
     Shaper::Tools,
     {{"Ceiling", &ceilingType, 0.5f, "No partial gets louder; the lower, the more even the spectrum"},
      {"Makeup", &percentControl, 0.8f, "Gives back the volume that was lost"}},
     shape<clip>},
    {"Threshhold",
     Shaper::Tools,
     {{"Level", &percentControl, 0.5f, "Takes partials that are softer than this"},
      {"Soft", &percentControl, 0.2f, "Lowers them gently instead"}},
     shape<threshold>},
    {"Noise",
     Shaper::Tools,
     {{"Amount", &percentControl, 0.7f, "Each partial's volume wanders by chance"},
      {"Speed", &noiseSpeed, 0.5f, "How fast, from slow waves to a rough noise"},
      {"Start", &percentControl, 0, "The first partial that wanders"}},
     shape<noise>,
     floatsOf<Walks>},
    {"Discrete Adder",
     Shaper::Tools,
     {{"Level", &percentControl, 0.35f, "Adds single partials of this level"},
      {"Partial", &percentControl, 0.3f, "Place of the first one, 1 to 64"},
      {"Spacing", &percentControl, 0.3f, "Distance to the next"},
      {"Count", &percentControl, 0.2f, "How many, from one to all that are heard, 32 at most"}},
     shape<discreteAdder>},
};

}  // namespace

std::span<const Shaper> toolShapers() {
    return kinds;
}

}  // namespace Zov::Spectral
