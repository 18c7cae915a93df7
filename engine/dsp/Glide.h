// A parameter of the signal path on its way to the value that was set.
#pragma once

#include <cmath>

#include "framework/realtime.h"

// Any thread sets the target. The audio thread asks at the start of each block for a step per frame that covers a
// fixed share of the way, so that a value moves in straight lines and never passes its target.
struct Glide {
    Relaxed<float> target = 0.0f;
    float current = 0, step = 0;

    // `share` of the way per frame, at most 1 / frames of the block. False when there is nowhere to go.
    bool start(float share) { return start(target, share); }
    bool start(float goal, float share) {
        step = (goal - current) * share;
        if (std::abs(step) >= 1e-6f) return true;
        current = goal;
        step = 0;
        return false;
    }
    float next() { return current += step; }
    void settle() {
        current = target;
        step = 0;
    }
};
