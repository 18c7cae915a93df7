// Four poles behind a soft input, with taps for low-, band- and high-pass. Each lane is a channel.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/dsp/LadderFilter.h"

namespace Zov::N4 {

class DrumLadderFilter {
public:
    enum Tap : int { LowPass24, LowPass18, LowPass12, LowPass6, BandPass, HighPass };

    // For a setting of 0..1. It rings at 0.57 of these 23 e^(8 setting) Hz.
    static float cutoffOf(float setting, float sampleRate) { return std::exp(8 * setting + 3.1514f) / sampleRate; }

    DrumLadderFilter() = default;
    DrumLadderFilter(Tap tap, float cutoff, float resonance, float mix = 1)
        : dry_(lanes(1 - mix)), resonance_(1.06f * resonance) {
        static constexpr float taps[][5] = {{0, 0, 0, 0, 1}, {0, 0, 0, 1, 0},  {0, 0, 1, 0, 0},
                                            {0, 1, 0, 0, 0}, {0, 0, -1, 0, 1}, {-1, 1, 0, 0, 0}};
        for (int i = 0; i < 5; ++i) weights_[i] = lanes(mix * taps[tap][i]);
        tune(cutoff);
    }

    void tune(float cutoff) {
        const LadderTuning tuning(std::min(cutoff, 0.5f));
        gain_ = lanes(tuning.share);
        kept_ = 1 - 2 * gain_;
        feedback_ = lanes(tuning.feedback * resonance_);
    }

    Lanes next(Lanes in) {
        Lanes driven = 0.3166368f * in;
        // Without feedback a frame needn't wait for the last one's end.
        if (resonance_ > 0) driven -= feedback_ * states_[4];
        driven = limited(driven, 2);
        const Lanes shaped = driven - (driven * driven) * (driven * 0.083333f);

        // Each stage is y (1 - 2g) + g (in + previous in). Two at a time, so that fewer steps wait for each other.
        const auto past = [this](int stage) { return kept_ * states_[stage] + gain_ * states_[stage - 1]; };
        const Lanes past1 = past(1), past3 = past(3), squared = gain_ * gain_;
        const Lanes second = (past(2) + gain_ * past1) + squared * shaped;
        const Lanes fourth = (past(4) + gain_ * past3) + squared * second;
        states_ = {shaped, past1 + gain_ * shaped, second, past3 + gain_ * second, fourth};
        return ((dry_ * in + weights_[0] * shaped) + (weights_[1] * states_[1] + weights_[2] * second)) +
               (weights_[3] * states_[3] + weights_[4] * fourth);
    }

private:
    std::array<Lanes, 5> states_{};  // the saturated input, then the stages
    Lanes weights_[5] = {}, dry_{};
    Lanes gain_{}, kept_{}, feedback_{};
    float resonance_ = 0;
};

}  // namespace Zov::N4
