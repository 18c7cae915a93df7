// Four one-pole low-passes in a row, with the resonance led back through a clipping input.
#pragma once

#include "engine/modules/tone/saturation/filterParts.h"

namespace Zov::N4::saturation {

class Dcf {
public:
    static constexpr float outputGain = 4.15f;
    static constexpr bool clearsSaturator = false;  // when that gets another type

    explicit Dcf(float sampleRate = 44100) { feedbackPole_.tune(10, sampleRate); }

    Lanes process(Lanes x, const FilterSettings& settings) {
        // Fitted, for a true pitch and the same resonance at every cutoff.
        const float cutoff = cutoff_.next(settings.cutoff), coefficient = (3.1416f - 1.16f * cutoff * cutoff) * cutoff;
        const float room = 1 - cutoff, lowness = (room * room) * (room * room);
        const float resonance = (2 - settings.resonance) * settings.resonance;
        const float feedback =
            ((1.8f - 1.2f * cutoff) * (1 - lowness) + 4.5f * room * lowness) * 1.1f * 0.85f * resonance;

        x = limited(x * (0.0625f * (1 + resonance)) - feedback * back_, -0.5f, 0.7f);
        x += x * x * (0.3f - x);

        Lanes mix = settings.response[0] * x;
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) {
            const Lanes half = coefficient / 2 * x;
            x = half + stages_[i];
            stages_[i] = (1 - coefficient) * x + half;
            mix += settings.response[i + 1] * x;
        }
        back_ = feedbackPole_.highPass(x);
        return mix;
    }

private:
    SmoothedCutoff cutoff_;
    Lanes stages_[4] = {}, back_{};
    Pole feedbackPole_;
};

}  // namespace Zov::N4::saturation
