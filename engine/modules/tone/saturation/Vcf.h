// A resonator that its own energy damps, in front of four one-pole low-passes.
#pragma once

#include "engine/modules/tone/saturation/filterParts.h"

namespace Zov::N4::saturation {

class Vcf {
public:
    static constexpr float outputGain = 5.4f;
    static constexpr bool clearsSaturator = true;  // when that gets another type

    explicit Vcf(float sampleRate = 44100) : lowestResonance_(200 / sampleRate) { lowCut_.tune(40, sampleRate); }

    Lanes process(Lanes x, const FilterSettings& settings) {
        // Near tan(pi/4 - pi/2 cutoff), the pole of a bilinear low-pass.
        const float cutoff = cutoff_.next(settings.cutoff), u = cutoff - 0.5f;
        const float pole = u * (u * u * (-2.200619f * u * u - 1.1424173f) - 1.576857f), width = 1 - pole * pole;
        const float calm = 1 - settings.resonance, resonance = 1.042f - calm * calm * calm;

        // The gain of the resonator's loop: its lift less its load, and a series in that difference.
        const Lanes lift = width * (0.48f * resonance - 0.02f * energy_);
        const Lanes series = 1 + lift * (0.64f + 2.72f * lift), gain = lift * series;
        x *= 0.25f;
        const Lanes push = (gain + 2 - series) * gain * (first_ + x), ring = limited(first_ + push, 4);
        first_ = 2 * pole * ring + second_;
        second_ = -pole * pole * ring - push;
        energy_ = 0.995f * energy_ + 0.005f * (ring * ring + (cutoff < lowestResonance_ ? 1 : 0.001f));

        x += ring;
        Lanes mix = settings.response[0] * x, before = std::exchange(input_, x);
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) {
            x = pole * stages_[i] + (x + before) * ((1 - pole) / 2);
            before = std::exchange(stages_[i], x);
            mix += settings.response[i + 1] * x;
        }
        return 0.2f * lowCut_.highPass(mix);
    }

private:
    float lowestResonance_;  // below this cutoff the resonator is damped
    SmoothedCutoff cutoff_;
    Lanes first_{}, second_{}, energy_{}, input_{}, stages_[4] = {};
    Pole lowCut_;
};

}  // namespace Zov::N4::saturation
