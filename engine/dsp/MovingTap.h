// The delay of a voice that an LFO sets only now and then.
#pragma once

#include <algorithm>

// It goes to its target in a straight line, and grows by one frame a frame at most: the sound may stand still, but
// never runs backwards.
class MovingTap {
public:
    MovingTap() = default;
    explicit MovingTap(float delay) : delay_(delay) {}

    void aim(float target, int frames) { step_ = std::min((target - delay_) / static_cast<float>(frames), 1.0f); }
    float next() { return delay_ += step_; }
    float delay() const { return delay_; }  // frames

private:
    float delay_ = 0, step_ = 0;
};
