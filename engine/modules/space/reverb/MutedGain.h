// A gain of a small reverb that goes to 0 while taps are moved.
#pragma once

#include "engine/dsp/Glide.h"
#include "engine/dsp/MutedSwitch.h"

namespace Zov::N4 {

struct MutedGain {
    explicit MutedGain(float silentBelow = 0.01f) : change(silentBelow) {}

    // Both are true when the change that was asked for is to be made now.
    bool start(float controlStep, int frames) {
        const bool due = change.isDue(gain.current, frames);
        gain.start(change.isMuting() ? 0.0f : static_cast<float>(gain.target), controlStep);
        return due;
    }
    bool settle() {
        gain.settle();
        return change.settle();
    }

    Glide gain;
    MutedSwitch change;
};

// Their wet gain for a Mix: a straight line above the middle, a parabola below.
inline float wetShare(float mix) {
    return mix >= 0.5f ? mix : 2 * mix * mix;
}

}  // namespace Zov::N4
