// Parameters of the signal path on their way to the values that were set.
#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "framework/kxStreamInfo.h"
#include "framework/realtime.h"

// The share of its way that a control's glide covers per frame: 32 a second, and in no block more than all of it.
inline float controlStep(const kxStreamInfo& stream) {
    return std::min(32 / stream.sampleRate(), 1 / static_cast<float>(std::max(stream.maxBlockSize(), 1)));
}

class Glides;

// Any thread sets the target. The audio thread asks at the start of each block for a step per frame that covers a
// fixed share of the way, so that a value moves in straight lines and never passes its target.
struct Glide {
    Glide() = default;
    explicit Glide(Glides& group, float pace = 1);  // joins the group; a copy doesn't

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

// Glides that start, move and settle together. They join while their owner is made, and stay where they are.
class Glides {
public:
    Glides() = default;
    Glides(const Glides&) = delete;
    Glides& operator=(const Glides&) = delete;

    void add(Glide& glide, float pace = 1) { members_.push_back({&glide, pace}); }  // pace below 1: slower

    void start(float share) {
        moving_ = false;
        for (const auto& [glide, pace] : members_) {
            glide->start(share);
            glide->step *= pace;
            // A large value, such as a delay in frames, stops where its steps get lost in rounding.
            moving_ |= glide->current + glide->step != glide->current;
        }
    }
    bool isMoving() const { return moving_; }  // in this block
    void next() {                              // moves all by one frame
        if (!moving_) return;
        for (const Member& member : members_) member.glide->next();
    }
    void settle() {
        for (const Member& member : members_) member.glide->settle();
        moving_ = false;
    }

private:
    struct Member {
        Glide* glide;
        float pace;
    };
    std::vector<Member> members_;
    bool moving_ = false;
};

inline Glide::Glide(Glides& group, float pace) {
    group.add(*this, pace);
}
