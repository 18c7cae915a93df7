#include "synth/frequencies.h"

#include <algorithm>
#include <cmath>

#include "synth/clones.h"
#include "synth/fastmath.h"

namespace Zov::Spectral {
namespace {

using Array = PartialBank::Array;

// Goals of the distortions that gather partials around certain harmonics.
struct GoalTable {
    GoalTable() {
        for (int i = 0; i < PartialBank::harmonics; ++i) {
            const float n = static_cast<float>(i + 1);
            fours[i] = std::max(1.0f, 4 * std::round(n / 4));
            octaves[i] = std::exp2(std::round(std::log2(n)));
            float best = 1;
            for (float threes = 1; threes < 2 * n; threes *= 3) {
                const float goal = threes * std::exp2(std::max(0.0f, std::round(std::log2(n / threes))));
                if (std::abs(goal - n) < std::abs(best - n)) best = goal;
            }
            fifths[i] = best;
        }
    }
    Array fours{}, octaves{}, fifths{};
};
const GoalTable goals;

template <typename Place>
void place(Spectrum& s, float d, float first) {
    for (int i = 0; i < s.count; ++i) {
        // The nearest harmonic, which for a second tone isn't its number: both tones are moved alike.
        const int nearest = std::clamp(static_cast<int>(s.ratio[i] + 0.5f), 1, PartialBank::harmonics);
        const float n = static_cast<float>(nearest), u = n - first;
        // The step from still to moving partials is one harmonic wide, so that the start can glide.
        const float share = clamp01(u + 1);
        const float moved = Place()(n, u < 0 ? 0.0f : u, d, nearest - 1);
        s.ratio[i] += share * (moved - n);
        s.ratio[i] = s.ratio[i] < 0.25f ? 0.25f : s.ratio[i];
    }
}

inline float remainder(float n, float by) {
    return n - by * std::floor(n / by);
}
inline float sawOf(float u) {
    return u / 8 - std::floor(u / 8);
}
inline float isDivisible(float n, float by) {
    return remainder(n, by) < 0.5f ? 1.0f : 0.0f;
}

struct Distortion {
    const char* name;
    void (*plain)(Spectrum&, float depth, float first), (*avx2)(Spectrum&, float depth, float first);
};
template <typename Place>
constexpr Distortion distortion(const char* name, Place) {
    return {name, place<Place>, Avx2<place<Place>>::call};
}

// Each tells a harmonic's new place: n is the harmonic, u its distance from the first one that moves, d the depth, i is
// n - 1. Presets store a share of this list's length.
constexpr Distortion distortions[] = {
    distortion("Stretch", [](float n, float u, float d, int) { return n * (1 + d * u / 64); }),
    distortion("Compress", [](float n, float u, float d, int) { return n / (1 + d * u / 64); }),
    distortion("String", [](float n, float u, float d, int) { return n * std::sqrt(1 + 0.01f * d * d * u * u); }),
    distortion("Bell", [](float n, float u, float d, int) { return n + 0.35f * d * u; }),
    distortion("Shift Up", [](float n, float, float d, int) { return n + d; }),
    distortion("Shift Down", [](float n, float, float d, int) { return n - 0.9f * d; }),
    distortion("Odd Up", [](float n, float, float d, int) { return n + d * (1 - isDivisible(n, 2)); }),
    distortion("Even Up", [](float n, float, float d, int) { return n + d * isDivisible(n, 2); }),
    distortion("Third Up", [](float n, float, float d, int) { return n + d * isDivisible(n, 3); }),
    distortion("Alternate", [](float n, float, float d, int) { return n + d * (0.5f - isDivisible(n, 2)); }),
    distortion("Sine", [](float n, float u, float d, int) { return n + 2 * d * sineOf(u / 16); }),
    distortion("Saw", [](float n, float u, float d, int) { return n + 4 * d * sawOf(u); }),
    distortion("Square", [](float n, float u, float d, int) { return sawOf(u) < 0.5f ? n + d : n - d; }),
    distortion("Random", [](float n, float, float d,
                            int i) { return n + 4 * d * (hash01(static_cast<std::uint32_t>(i)) - 0.5f); }),
    distortion("Cluster", [](float n, float, float d, int i) { return n + d * (goals.fours[i] - n); }),
    distortion("Octaves", [](float n, float, float d, int i) { return n + d * (goals.octaves[i] - n); }),
    distortion("Fifths", [](float n, float, float d, int i) { return n + d * (goals.fifths[i] - n); }),
    distortion("Collapse", [](float n, float u, float d, int) { return n - d * u; }),
};

void detune(Spectrum& s) {
    for (int i = 0; i < s.count; ++i)
        s.ratio[i] *= 1 + 0.00173f * (2 * hash01(static_cast<std::uint32_t>(i) + 77u) - 1);
}

struct Drift {
    float octaves, first, position;
    std::uint32_t seed;
};

void drift(Spectrum& s, const Drift& drift) {
    for (int i = 0; i < s.count; ++i) {
        const std::uint32_t own = drift.seed + static_cast<std::uint32_t>(i) * 4099u;
        const float swing = 2 * wander(own + 2, drift.position * (0.5f + hash01(own)) + 64 * hash01(own + 1)) - 1;
        s.ratio[i] *= exp2Of(swing * drift.octaves * clamp01(harmonic.number[i] - drift.first + 1));
    }
}

const auto detuneWork = hasAvx2() ? Avx2<detune>::call : detune;
const auto driftWork = hasAvx2() ? Avx2<drift>::call : drift;

}  // namespace

std::string distortionNames() {
    std::string names;
    for (const Distortion& kind : distortions) names.append(names.empty() ? "" : "|").append(kind.name);
    return names;
}

void distortFrequencies(Spectrum& spectrum, int type, float depth, float first) {
    (hasAvx2() ? distortions[type].avx2 : distortions[type].plain)(spectrum, depth, first);
    spectrum.retuned = true;
}

void detunePartials(Spectrum& spectrum) {
    detuneWork(spectrum);
    spectrum.retuned = true;
}

void driftPartials(Spectrum& spectrum, float cents, float first, float position, std::uint32_t seed) {
    driftWork(spectrum, {cents / 1200, first, position, seed});
    spectrum.retuned = true;
}

}  // namespace Zov::Spectral
