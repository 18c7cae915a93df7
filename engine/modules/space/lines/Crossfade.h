// Taps never slide, which would bend the pitch: the old and the new ones are both read, and blended.
#pragma once

#include <algorithm>

#include "engine/dsp/Glide.h"

namespace Zov::N4 {

// From the value in use to the next, in a straight line that ends with a block. A target that comes meanwhile waits.
template <typename Value>
class Crossfade {
public:
    void aimAt(const Value& value) {
        target_ = value;
        isDue_ = target_ != next_;
    }
    void request() { isDue_ = true; }  // also between equal values, for the glides that it carries

    void startBlock(float controlStep, int frames) {
        if (!isRunning_ && isDue_) {
            next_ = target_;
            isDue_ = false;
            isRunning_ = true;
        }
        step_ = isRunning_ ? std::min(controlStep, (1 - position_) / static_cast<float>(frames)) : 0;
    }
    // After startBlock(), in place of the glide's own start(): it arrives together with the crossfade.
    void carry(Glide& glide) const {
        if (isRunning_)
            glide.step = (glide.target - glide.current) * step_ / (1 - position_);
        else
            glide.settle();
    }
    void advance() { position_ += step_; }  // before each frame
    void endBlock() {
        if (position_ > 0.99f) arrive();
    }
    void settle() {
        next_ = target_;
        isDue_ = false;
        arrive();
    }

    bool isRunning() const { return isRunning_; }
    const Value& used() const { return used_; }
    const Value& next() const { return next_; }
    float position() const { return position_; }
    template <typename Read>
    auto blend(Read read) const {  // what read(value) gives, between the two values
        const auto old = read(used_);
        return isRunning_ ? old + (read(next_) - old) * position_ : old;
    }

private:
    void arrive() {
        used_ = next_;
        position_ = step_ = 0;
        isRunning_ = false;
    }

    Value used_{}, next_{}, target_{};
    float position_ = 0, step_ = 0;
    bool isDue_ = false, isRunning_ = false;
};

// The gain with which a line that has just been cleared takes in a running sound.
struct InputFade : Glide {
    explicit InputFade(Glides& group) : Glide(group) { target = 1; }
    void restart() { current = 0; }
};

}  // namespace Zov::N4
