// A loop of tape that runs at any speed past the head that writes it.
#pragma once

#include "engine/dsp/DelayRing.h"

namespace Zov::N4 {

class Tape {
public:
    void resize(int slots) {
        slots_.resize(slots);
        untilSlot_ = newest_ = last_ = beforeLast_ = 0;
    }

    // What lies so many slots behind the writing head, 1 at least.
    float read(float distance) const {
        const int whole = static_cast<int>(distance);
        const float ahead = untilSlot_ + (distance - static_cast<float>(whole));
        const bool carries = ahead >= 1;
        const float nearer = slots_[whole + carries];
        return nearer + (slots_[whole + carries + 1] - nearer) * (carries ? ahead - 1 : ahead);
    }

    // One frame, in which the tape moves by `speed` slots. Each slot gets the signal of the moment when it passes.
    void record(float x, float speed) {
        beforeLast_ = last_;
        last_ = newest_;
        newest_ = x;
        for (untilSlot_ -= speed; untilSlot_ < 0; untilSlot_ += 1) {
            const float framesAgo = -untilSlot_ / speed;
            slots_[0] = framesAgo < 1 ? newest_ + framesAgo * (last_ - newest_)
                                      : last_ + (framesAgo - 1) * (beforeLast_ - last_);
            slots_.advance();
        }
    }

private:
    DelayRing slots_;      // the first is the next to be written
    float untilSlot_ = 0;  // 0..1: the way that the tape has to go until then
    float newest_ = 0, last_ = 0, beforeLast_ = 0;
};

}  // namespace Zov::N4
