// Jumps of a waveform without their aliasing.
#pragma once

#include <algorithm>
#include <array>

// The owner enters each jump and integrates what it reads, one value a frame. A jump arrives as a windowed sinc of 16
// frames, so eight frames late, and with 0.975 of its height.
class BandLimitedSteps {
public:
    static constexpr int length = 16;

    // `fraction`: how much of a frame has passed since the jump. Limited to 0..1; what isn't a number counts as 0.
    void add(float fraction, float height) {
        const float place = (fraction > 0 ? std::min(fraction, 1.0f) : 0.0f) * phases;
        const int phase = std::min(static_cast<int>(place), phases - 1);
        const float share = place - static_cast<float>(phase);
        const Impulse &before = impulses[phase], &after = impulses[phase + 1];
        float* const ahead = &pending_[position_];
        for (int i = 0; i < length; ++i) ahead[i] += height * (before[i] + (after[i] - before[i]) * share);
    }

    float next() {
        const float value = pending_[position_];
        if (++position_ == length) {
            std::copy_n(&pending_[length], length, &pending_[0]);
            std::fill_n(&pending_[length], length, 0.0f);
            position_ = 0;
        }
        return value;
    }

    void clear() { *this = {}; }

private:
    static constexpr int phases = 64;
    using Impulse = std::array<float, length>;
    static const std::array<Impulse, phases + 1> impulses;  // for the fractions 0, 1/64 ... 1

    std::array<float, 2 * length> pending_{};  // twice the length, so that an impulse never wraps
    int position_ = 0;
};
