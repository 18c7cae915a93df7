// A change that would click is made in silence: a gain goes to 0, the change is made, and after a hold the gain
// returns.
//
//     if (size_.moved(getParameter(Size))) retune_.request(rate / 2);   // where values are derived
//     ...
//     if (retune_.isDue(wet_.current, frames)) moveTaps();              // at the start of each block
//     wet_.target = retune_.isMuting() ? 0 : wetGain_;
//     ...
//     if (retune_.settle()) moveTaps();                                 // at rest
#pragma once

#include <cmath>
#include <utility>

// Belongs to the audio thread.
class MutedSwitch {
public:
    explicit MutedSwitch(float silentBelow = 0.01f) : silentBelow_(silentBelow) {}

    void request() { pending_ = true; }  // a hold that runs goes on
    void request(int holdFrames) {       // the hold counts from now
        pending_ = true;
        hold_ = holdFrames;
    }

    // Once for each block. True once for a request: in the first block that starts with the gain silent.
    bool isDue(float gain, int frames) {
        if (hold_ > 0) hold_ -= frames;
        return std::abs(gain) < silentBelow_ && std::exchange(pending_, false);
    }
    bool isMuting() const { return pending_ || hold_ > 0; }

    // Where nothing sounds: ends the hold. True when a change was waiting, which is to be made now.
    bool settle() {
        hold_ = 0;
        return std::exchange(pending_, false);
    }

private:
    float silentBelow_;
    int hold_ = 0;
    bool pending_ = false;
};

// Tells which moves of a normalised value are worth a muted switch. Small ones add up, so a slow knob arrives too.
class WatchedValue {
public:
    bool moved(float value) {
        if (std::abs(value - taken_) <= 0.001f) return false;
        taken_ = value;
        return true;
    }
    void settle(float value) { taken_ = value; }  // the value that the change was made with

private:
    float taken_ = 0;
};
