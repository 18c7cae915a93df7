// Levels on their way from the audio thread to whoever displays them.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>

namespace Zov::N4 {

// Holds the value furthest from rest since it was last read: a peak above 0, or a gain below 1. Nobody waits, and no
// value gets lost between a read and the fall that follows it.
class Meter {
public:
    explicit Meter(float rest = 0) : rest_(rest), value_(rest) {}

    // Audio thread, once a block. What isn't a number is ignored.
    void raiseTo(float peak) {
        for (float held = value_; peak > held && !value_.compare_exchange_weak(held, peak);) {
        }
    }
    void lowerTo(float gain) {
        for (float held = value_; gain < held && !value_.compare_exchange_weak(held, gain);) {
        }
    }

    // Any thread. Leaves that share of the value's distance from rest for the next read.
    float take(float kept = 0) {
        float held = value_;
        while (!value_.compare_exchange_weak(held, kept > 0 ? rest_ + kept * (held - rest_) : rest_)) {
        }
        return held;
    }
    void reset() { value_ = rest_; }

private:
    const float rest_;
    std::atomic<float> value_;
};

// The largest magnitude, at most that of the largest number, so that a meter can fall from it.
inline float peakOf(const float* samples, int frames) {
    constexpr int lanes = 8;  // maxima that don't wait for each other
    float peaks[lanes] = {};
    int i = 0;
    for (; i + lanes <= frames; i += lanes)
        for (int lane = 0; lane < lanes; ++lane) peaks[lane] = std::max(peaks[lane], std::abs(samples[i + lane]));
    for (; i < frames; ++i) peaks[0] = std::max(peaks[0], std::abs(samples[i]));
    return std::min(*std::max_element(peaks, peaks + lanes), std::numeric_limits<float>::max());
}

// Where an output meter shows a peak: 100 dB from 0 to 1, which is a peak of 5.
inline float outputMeterPosition(float peak) {
    return 1 + std::max(20 * std::log10(0.2f * peak), -100.0f) / 100;
}

}  // namespace Zov::N4
