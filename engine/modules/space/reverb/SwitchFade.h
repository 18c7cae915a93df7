// How a running reverb block takes settings that would click: it fades out in about 20 ms, switches, and fades in.
#pragma once

class SwitchFade {
public:
    explicit SwitchFade(float floor) : floor_(floor) {}  // gain at the silent point

    void prepare(float sampleRate) {
        rate_ = 89.37601f / sampleRate;
        phase_ = Steady;
    }

    void request() { requested_ = true; }
    void markTaken() { requested_ = false; }

    bool isFading() const { return phase_ != Steady; }
    bool isPending() const { return isFading() || requested_; }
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
    bool requested_ = false;
    Phase phase_ = Steady;
    float rate_ = 0, level_ = 0, offset_ = 0, scale_ = 0;
};
