// What several shapers do with a whole spectrum.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "synth/Spectrum.h"
#include "synth/fastmath.h"
#include "synth/shapers/Shaper.h"

namespace Zov::Spectral {

// Largest level and sum of squares. Sixteen at a time, because a plain sum must be taken in order.
inline float largestLevel(const Spectrum& s) {
    float lanes[16] = {};
    for (int i = 0; i < s.count; i += 16)
        for (int k = 0; k < 16; ++k) lanes[k] = s.level[i + k] > lanes[k] ? s.level[i + k] : lanes[k];
    return *std::max_element(lanes, lanes + 16);
}

inline float powerOfLevels(const Spectrum& s) {
    float lanes[16] = {};
    for (int i = 0; i < s.count; i += 16)
        for (int k = 0; k < 16; ++k) lanes[k] += s.level[i + k] * s.level[i + k];
    float sum = 0;
    for (const float lane : lanes) sum += lane;
    return sum;
}

// Gives back a share, in decibels, of the power that has been lost, but raises no level by more than `most` times.
inline void restorePower(Spectrum& s, float before, float share, float most = 1e6f) {
    const float factor = std::min(powerOf((before + 1e-20f) / (powerOfLevels(s) + 1e-20f), share / 2), most);
    for (int i = 0; i < s.count; ++i) s.level[i] *= factor;
}

// How many partials of this note can be heard: where a control that counts them ends, so that all of its way matters.
inline float heardPartials(const ShaperMoment& t, const Spectrum& s) {
    return std::clamp(20000 / t.fundamental, 1.0f, static_cast<float>(s.partials));
}

// A place among the partials, 0..last. On high notes the upper places move closer, so that the last is still heard.
inline float heardPlace(const ShaperMoment& t, const Spectrum& s, float place, float last) {
    const float top = std::max(0.9f * heardPartials(t, s) - 1, 0.0f), knee = top / 2;
    return top < last && place > knee ? knee + (place - knee) * (top - knee) / (last - knee) : place;
}

// What a depth or mix control leaves of the sound that it takes away: from 1 to 0, and fairly even in decibels over
// so many halvings.
inline float restOf(float x, float halvings) {
    const float end = exp2Of(-halvings);
    return std::max(exp2Of(-halvings * x * (1 + x) / 2) - end, 0.0f) / (1 - end);
}

// Mean level of each partial's neighbours up to `reach`, at most 31, on both sides; 0 leaves the levels as they are.
inline void neighbourMeans(const Spectrum& s, float reach, float* means) {
    constexpr int margin = 32;
    float room[margin + Spectrum::size + 1 + margin];
    float* const sums = room + margin;  // of the levels below each partial
    std::fill_n(room, margin + 1, 0.0f);
    float sum = 0;
    for (int i = 0; i < s.count; ++i) sums[i + 1] = sum += s.level[i];
    std::fill_n(sums + s.count + 1, margin, sum);

    const int whole = static_cast<int>(reach);
    const float share = reach - static_cast<float>(whole), count = static_cast<float>(s.count);
    const float *const below = sums - whole, *const above = sums + whole + 1;
    for (int i = 0; i < s.count; ++i) {
        const float from = static_cast<float>(i) - reach, to = static_cast<float>(i + 1) + reach;
        const float within = (1 - share) * (above[i] - below[i]) + share * (above[i + 1] - below[i - 1]);
        means[i] = within / ((to < count ? to : count) - (from > 0 ? from : 0));
    }
}

// A shaper's memory as the floats, and nothing else, that a type is made of.
template <typename Memory>
Memory& memoryOf(const ShaperMoment& t) {
    return *reinterpret_cast<Memory*>(t.memory);
}
template <typename Memory>
constexpr int floatsOf = sizeof(Memory) / sizeof(float);

// What numbers that a shaper keeps for its partials were worked out from.
class Premises {
public:
    using Values = std::array<float, 3>;

    // True when they have to be worked out anew. Partials that have left their harmonics may be anywhere next time.
    bool changeTo(const Spectrum& s, const Values& values) {
        const auto count = static_cast<float>(s.count);
        const bool changed = s.retuned || count != count_ || values != values_;
        values_ = values;
        count_ = s.retuned ? 0 : count;
        return changed;
    }

private:
    Values values_;
    float count_;
};

// A factor for each partial that stays until a control or the pitch moves.
struct KeptFactors {
    // `values` holds all that factorOf(ratio) depends on.
    template <typename FactorOf>
    void update(const Spectrum& s, const Premises::Values& values, FactorOf factorOf) {
        if (!premises.changeTo(s, values)) return;
        for (int i = 0; i < s.count; ++i) factors[i] = factorOf(s.ratio[i]);
    }

    float factors[Spectrum::size];
    Premises premises;
};

// For a shaper whose memory is KeptFactors.
template <typename FactorOf>
void multiplyKept(const ShaperMoment& t, Spectrum& s, const Premises::Values& values, FactorOf factorOf) {
    KeptFactors& kept = memoryOf<KeptFactors>(t);
    kept.update(s, values, factorOf);
    for (int i = 0; i < s.count; ++i) s.level[i] *= kept.factors[i];
}

// A random walk for each partial, as wander() makes one, out of step with the others.
class Walks {
public:
    void advance(const Spectrum& s, std::uint32_t seed, float by, float* values) {
        time_ += by;
        const float whole = std::floor(time_), share = time_ - whole;
        const Premises::Values premises = {whole, static_cast<float>(seed), static_cast<float>(s.count)};
        if (std::exchange(premises_, premises) != premises)
            for (std::uint32_t k = 0; k < 3; ++k) {
                const std::uint32_t first = seed + static_cast<std::uint32_t>(whole) + k;
                for (int i = 0; i < s.count; ++i) stops_[k][i] = hash01(first + static_cast<std::uint32_t>(i) * 4099u);
            }
        for (int i = 0; i < s.count; ++i) {
            const float place = share + harmonic.scatter[i], a = stops_[0][i], b = stops_[1][i], c = stops_[2][i];
            const float late = std::floor(place);  // 0 or 1: a choice would keep the loop out of vectors
            values[i] = eased(a + late * (b - a), b + late * (c - b), place - late);
        }
    }

private:
    float stops_[3][Spectrum::size];  // the values at the last whole time and at the two after it
    Premises::Values premises_;
    float time_;
};

// Many equal partials that start together add up to a sharp pulse. This keeps its peak within reach of a sawtooth's.
inline float evenLevel(float partials) {
    return powerOf(std::max(partials, 1.0f), -0.63f);
}

// Moves a partial to one side: -1 left, 1 right, with equal power all the way.
inline void panPartial(Spectrum& s, int i, float position) {
    const float p = position < -1 ? -1.0f : position > 1 ? 1.0f : position;
    s.left[i] *= std::sqrt(1 - p);
    s.right[i] *= std::sqrt(1 + p);
}

}  // namespace Zov::Spectral
