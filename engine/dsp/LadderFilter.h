// A resonant low-pass of four poles whose feedback saturates.
#pragma once

#include <algorithm>

#include "engine/dsp/Lanes.h"

// The coefficients of four such poles for a corner below 1. The polynomials keep tuning and resonance even over the
// range.
struct LadderTuning {
    explicit LadderTuning(float corner) : share(corner * (1 + 0.8f * (1 - corner))) {
        const float bend = (corner - 0.366f) * (corner - 0.366f);
        feedback = ((20 * bend + 7) * bend + 2.5f) * (1 - corner);
    }
    float share;     // of each stage
    float feedback;  // some 6 % more lets it ring on by itself
};

// Value is float, or Lanes for channels that share cutoff and resonance.
template <typename Value>
class LadderFilter {
public:
    // Cutoff in radians a frame, from 0 up; resonance 0..1. The polynomials are fitted so that at resonance 1 the
    // filter rings on by itself, at its cutoff.
    void setCoefficients(float cutoff, float resonance) {
        const float scaled = 0.278f * cutoff;
        const LadderTuning tuning(std::min(scaled * (0.426f * scaled + 1), 0.99f));
        share_ = tuning.share;
        feedback_ = tuning.feedback * 1.0576f * resonance;
    }

    Value process(Value x) {
        x += 1e-8f;
        // Taking the input from what is fed back keeps the pass band's level while the resonance rises.
        const Value limit = Value{} + 2;
        Value back = past_[4] - x;
        back = back < limit ? back : limit;
        back = back > -limit ? back : -limit;
        const Value now = (x - feedback_ * back) + (feedback_ * (1.0f / 12) * back) * (back * back);

        // Two stages at a time, so that fewer steps wait for each other.
        const auto kept = [this](int stage) { return past_[stage] + share_ * (past_[stage - 1] - 2 * past_[stage]); };
        const Value kept1 = kept(1), kept3 = kept(3);
        const float squared = share_ * share_;
        const Value second = (kept(2) + share_ * kept1) + squared * now;
        const Value fourth = (kept(4) + share_ * kept3) + squared * second;
        past_[0] = now;
        past_[1] = kept1 + share_ * now;
        past_[2] = second;
        past_[3] = kept3 + share_ * second;
        return past_[4] = fourth;
    }

private:
    float share_ = 0, feedback_ = 0;
    Value past_[5] = {};  // the first stage's input, then each stage's output
};
