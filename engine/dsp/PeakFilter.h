// One bell of fixed width, Q 0.8: the peaking equaliser of the audio-EQ cookbook, in direct form II.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

class PeakFilter {
public:
    // `gain` is a factor above 0; 1 passes everything. Frequencies stop at 0.49 of the rate. The past is kept.
    void init(float frequency, float gain, float sampleRate) {
        const float angle = 2 * std::numbers::pi_v<float> * std::min(frequency / sampleRate, 0.49f);
        const float width = 0.625f * std::sin(angle), root = std::sqrt(gain);
        const float norm = 1 / (1 + width / root);
        b0_ = (1 + width * root) * norm;
        b2_ = (1 - width * root) * norm;
        a1_ = -2 * std::cos(angle) * norm;
        a2_ = (1 - width / root) * norm;
    }
    void clear() { last_ = beforeLast_ = 0; }

    float process(float input) {
        const float now = input - a2_ * beforeLast_ - a1_ * last_;
        const float output = b0_ * now + a1_ * last_ + b2_ * beforeLast_;
        beforeLast_ = last_;
        last_ = now;
        return output;
    }

private:
    float b0_ = 1, b2_ = 0, a1_ = 0, a2_ = 0;  // b1 equals a1
    float last_ = 0, beforeLast_ = 0;
};
