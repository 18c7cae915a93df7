// A second, slightly flat voice: a copy that is read more slowly than it is written, and now and then catches up.
#pragma once

#include <cmath>

#include "engine/dsp/DelayRing.h"

namespace Zov::N4::Analogue {

class DoublingDelay {
public:
    void prepare(float sampleRate) {
        sampleRate_ = sampleRate;
        ring_.resize(static_cast<int>(0.1f * sampleRate));  // the longest delay and what a crossfade adds
    }

    // `speed` holds while it crossfades.
    void start(float speed) {
        ring_.clear();
        delay_ = 0;
        fade_ = notFading;
        fadingLag_ = 1 - speed;
    }

    // It catches up by whole cycles of the note, so that both heads agree while they cross.
    void tune(float hertz) {
        longest_ = 4 * sampleRate_ / std::clamp(hertz, 1e-3f, 1e9f);
        while (longest_ < sampleRate_ * (500 / 44100.0f)) longest_ *= 2;
        while (longest_ > sampleRate_ * (4000 / 44100.0f)) longest_ /= 2;
    }

    float process(float input) {
        ring_.push(input);
        if (fade_ == notFading) {
            if (delay_ + 1 < longest_) return ring_.linear(static_cast<float>(delay_ += lag));
            jump_ = longest_ / 2;
            fade_ = 0;
        }
        delay_ += fadingLag_;
        const float from = ring_.linear(static_cast<float>(delay_));
        const float output = from + (ring_.linear(static_cast<float>(delay_ - jump_)) - from) * fade_;
        if ((fade_ += 4 / sampleRate_) >= 1) {
            delay_ -= jump_;
            fade_ = notFading;
        }
        return output;
    }

private:
    static constexpr double lag = 0.005;  // frames lost in each
    static constexpr float notFading = -1;

    DelayRing ring_;
    float sampleRate_ = 44100, longest_ = 1000, jump_ = 0, fade_ = notFading;
    double delay_ = 0, fadingLag_ = 0;  // a float would round the lag away
};

}  // namespace Zov::N4::Analogue
