// Four delay lines that feed each other through a Householder matrix, which loses nothing but by the feedback gain.
#pragma once

#include <array>

#include "engine/dsp/DelayRing.h"
#include "engine/dsp/Lanes.h"

namespace Zov::N4 {

class FeedbackNetwork {
public:
    void resize(int longestDelay) {
        lines_.resize(longestDelay);
        ends_ = Lanes{};
    }

    // One frame: every line gets the input, and its end is read through a low-pass with the coefficient `damping`.
    void process(float input, float feedback, Lanes damping) {
        const float common = 0.5f * feedback * ((ends_[0] + ends_[1]) + (ends_[2] + ends_[3])) + input;
        lines_.push(common - feedback * ends_);
        ends_ += (Lanes{end(0), end(1), end(2), end(3)} - ends_) * damping;
    }
    float tap(int line, int delay) const { return lines_[delay][line]; }
    float end(int line) const { return tap(line, delays[line]); }  // not damped

    std::array<int, 4> delays{};

private:
    DelayRingOf<Lanes> lines_;
    Lanes ends_{};
};

}  // namespace Zov::N4
