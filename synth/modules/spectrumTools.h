// What several modules do with a whole spectrum.
#pragma once

#include <algorithm>
#include <cmath>

#include "synth/Spectrum.h"
#include "synth/fastmath.h"
#include "synth/modules/module.h"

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

// How many partials of this note can be heard: where a control that counts them ends, so that all of its way matters.
inline float heardPartials(const ModuleMoment& t, const Spectrum& s) {
    return std::clamp(20000 / t.fundamental, 1.0f, static_cast<float>(s.partials));
}

// Mean level of each partial's neighbours up to `reach` on both sides; 0 leaves the levels as they are.
inline void neighbourMeans(const Spectrum& s, float reach, float* means) {
    float sums[Spectrum::size + 1];
    sums[0] = 0;
    for (int i = 0; i < s.count; ++i) sums[i + 1] = sums[i] + s.level[i];
    const auto sumUpTo = [&](float edge) {
        edge = std::clamp(edge, 0.0f, static_cast<float>(s.count));
        const int whole = std::min(static_cast<int>(edge), s.count - 1);
        return sums[whole] + (edge - static_cast<float>(whole)) * s.level[whole];
    };
    for (int i = 0; i < s.count; ++i) {
        const float from = std::max(static_cast<float>(i) - reach, 0.0f);
        const float to = std::min(static_cast<float>(i + 1) + reach, static_cast<float>(s.count));
        means[i] = (sumUpTo(to) - sumUpTo(from)) / (to - from);
    }
}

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
