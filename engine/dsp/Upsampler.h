// Raises a stereo signal to 2, 4 or 8 times its rate, in blocks of any length; with a factor of 1 it passes it on.
// Up to 0.45 of the lower rate the level stays, and images lie 125 dB below it. Lows come 2 to 4 input frames late.
#pragma once

#include <array>

#include "engine/dsp/HalfBandPath.h"

class Upsampler {
public:
    // With the largest factor that leaves the input at `leastRate` or above.
    Upsampler(float outputRate, float leastRate);
    Upsampler() = default;

    int factor() const { return 1 << doublings_; }
    int waiting() const { return waiting_; }  // output frames that come before those of the next input frame
    int inputFor(int frames) const { return (frames - waiting_ + factor() - 1) / factor(); }
    bool ringing() const { return untilRest_ > 0; }  // otherwise silence gives exact silence

    // Reads inputFor(frames) frames and adds to both outputs.
    void add(const float* inLeft, const float* inRight, float* left, float* right, int frames);

private:
    static constexpr int mostDoublings = 3, sections = 5;
    using Frames = std::array<std::array<float, 2>, 1 << mostDoublings>;

    void take(float left, float right);

    std::array<std::array<HalfBandPath, sections>, mostDoublings> stages_{};
    Frames made_{};  // of the last input frame
    int doublings_ = 0, waiting_ = 0;
    int untilRest_ = 0;  // input frames
};
