// A rough period of any sound, for a few operations a frame: the time between upward zero crossings of a band of it.
#pragma once

namespace Zov::N4 {

class CrossingPeriod {
public:
    // `coefficient` places the band: about its angle per frame.
    void reset(float sampleRate, float coefficient) {
        *this = {};
        coefficient_ = coefficient;
        shortest_ = 0.002f * sampleRate;
        longest_ = 0.04f * sampleRate;
    }

    void process(float x) {
        const float high = x + 1e-8f - band_ - low_, before = smoothed_;
        band_ += coefficient_ * high;
        low_ += coefficient_ * band_;
        smoothed_ += coefficient_ * (high - smoothed_);
        if (before < 0 && smoothed_ >= 0 && sinceCrossing_ > shortest_) {
            const float fraction = before / (before - smoothed_);
            if (sinceCrossing_ <= longest_) period_ = sinceCrossing_ + fraction;  // anything longer was a pause
            sinceCrossing_ = -fraction;
        }
        ++sinceCrossing_;
    }

    // All in frames.
    float period() const { return period_; }
    float sinceCrossing() const { return sinceCrossing_; }
    float shortest() const { return shortest_; }

private:
    float coefficient_ = 0, shortest_ = 0, longest_ = 0;
    float band_ = 0, low_ = 0, smoothed_ = 0;
    float period_ = 500, sinceCrossing_ = 500;
};

}  // namespace Zov::N4
