// Hard clipping without the harshest of its aliasing.
#pragma once

#include "engine/dsp/Lanes.h"

// Each output is the mean of min(v, level) while v runs in a straight line from the last sample to this one. Works on
// the magnitude: a sample of the other sign first mirrors the last one. Value is float or Lanes.
template <typename Value>
class SoftClipper {
public:
    explicit SoftClipper(float level) : level_(Value{} + level) {}

    void seed(float last) { last_ = Value{} + last; }
    void copyLane(int lane, const SoftClipper& from) {
        sign_[lane] = from.sign_[lane];
        last_[lane] = from.last_[lane];
    }

    Value process(Value x) {
        const auto same = sign_ * x >= 0;  // false for NaN too
        last_ = same ? last_ : last_ > level_ ? -level_ : -last_;
        sign_ = same ? sign_ : -sign_;
        const Value now = sign_ * x;

        const auto rising = now > last_;
        const Value low = rising ? last_ : now, high = rising ? now : last_;
        const Value clipped = low >= level_    ? level_
                              : high >= level_ ? level_ + (low - level_) * 0.5f * (level_ - low) / (high - low)
                                               : (last_ + now) * 0.5f;
        last_ = now;
        return sign_ * clipped;
    }

private:
    Value level_, sign_ = Value{} + 1, last_{};
};
