// How a running reverb block takes settings that would click: it fades out in about 20 ms, switches, and fades in.
#pragma once

#include <atomic>

class SwitchFade {
public:
    explicit SwitchFade(float floor) : floor_(floor) {}  // gain at the silent point

    void prepare(float sampleRate) {
        rate_ = 89.37601f / sampleRate;
        phase_ = Steady;
    }

    // Any thread, after it has stored a setting.
    void request() { requests_.fetch_add(1, std::memory_order_release); }
    // Before a setting is read: nothing is left to do for requests made so far.
    void markTaken() { taken_ = requests_.load(std::memory_order_acquire); }

    bool isFading() const { return phase_ != Steady; }
    bool isPending() const { return isFading() || requests_.load(std::memory_order_acquire) != taken_; }
    float nextGain() {
        level_ += (-0.2f - level_) * rate_;
        if (level_ < 0) level_ = 0;
        return level_ * scale_ + offset_;
    }

    // After each block: true at the silent point, when the block shall switch to its new settings.
    bool endBlock() {
        if (phase_ == Steady) {
            if (isPending()) start(FadingOut, floor_, 1 - floor_);
        } else if (level_ == 0) {
            if (phase_ == FadingIn) {
                phase_ = Steady;
            } else {
                start(FadingIn, 1, floor_ - 1);
                return true;
            }
        }
        return false;
    }

private:
    enum Phase { Steady, FadingOut, FadingIn };
    void start(Phase phase, float offset, float scale) {
        phase_ = phase;
        offset_ = offset;
        scale_ = scale;
        level_ = 1;
    }

    const float floor_;
    std::atomic<unsigned> requests_{0};
    unsigned taken_ = 0;
    Phase phase_ = Steady;
    float rate_ = 0, level_ = 0, offset_ = 0, scale_ = 0;
};
