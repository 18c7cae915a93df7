#include "engine/dsp/Upsampler.h"

namespace {

// An elliptic half-band filter of order 21. The path of the earlier frame for left and right, then that of the later.
constexpr Lanes coefficients[] = {
    {0.023668314f, 0.023668314f, 0.090565559f, 0.090565559f}, {0.189894762f, 0.189894762f, 0.307857572f, 0.307857572f},
    {0.431573181f, 0.431573181f, 0.551678240f, 0.551678240f}, {0.663202022f, 0.663202022f, 0.765214686f, 0.765214686f},
    {0.860015542f, 0.860015542f, 0.952472838f, 0.952472838f},
};

constexpr int ringFrames = 320;  // in which the slowest section falls by 135 dB

}  // namespace

Upsampler::Upsampler(float outputRate, float leastRate) {
    while (doublings_ < mostDoublings && outputRate >= 2 * leastRate * static_cast<float>(factor())) ++doublings_;
}

void Upsampler::add(const float* inLeft, const float* inRight, float* left, float* right, int frames) {
    for (int i = 0; i < frames; ++i) {
        if (waiting_ == 0) take(*inLeft++, *inRight++);
        const auto& frame = made_[factor() - waiting_--];
        left[i] += frame[0];
        right[i] += frame[1];
    }
}

void Upsampler::take(float left, float right) {
    if (left != 0 || right != 0)
        untilRest_ = ringFrames;
    else if (untilRest_ > 0 && --untilRest_ == 0)
        stages_ = {};

    // Each stage fills the places halfway between those of the one before.
    waiting_ = factor();
    made_[0] = {left, right};
    for (int stage = 0, step = factor(); stage < doublings_; ++stage, step /= 2)
        for (int i = 0; i < factor(); i += step) {
            Lanes x = {made_[i][0], made_[i][1], made_[i][0], made_[i][1]};
            for (int k = 0; k < sections; ++k) x = stages_[stage][k].process(x, coefficients[k]);
            made_[i] = {x[0], x[1]};
            made_[i + step / 2] = {x[2], x[3]};
        }
}
