// A narrow bell of up to 48 dB whose centre may move fast.
#pragma once

#include <array>
#include <cmath>
#include <numbers>

namespace Zov::N4::Bass {

// The peaking equaliser of the audio-EQ cookbook with Q 5, in transposed direct form II. It is designed every eight
// frames and moves there in straight lines. In double, since its centre goes down to a few hertz.
class Boost {
public:
    // `centre` is a fraction of the sample rate below 0.5, `gain` is in dB.
    float process(float input, float centre, float gain) {
        if (--countdown_ <= 0) design(centre, gain);
        for (std::size_t i = 0; i < now_.size(); ++i) now_[i] += steps_[i];
        const auto [b0, b2, a1, a2] = now_;  // b1 equals a1
        const double output = b0 * input + first_;
        first_ = a1 * (input - output) + second_;
        second_ = b2 * input - a2 * output;
        return static_cast<float>(output);
    }

private:
    static constexpr int interval = 8;

    void design(float centre, float gain) {
        const double angle = 2 * std::numbers::pi * centre, width = 0.1 * std::sin(angle);
        const double root = std::exp(gain * (std::numbers::ln10_v<float> / 40)), norm = 1 / (1 + width / root);
        const std::array goal{(1 + width * root) * norm, (1 - width * root) * norm, -2 * std::cos(angle) * norm,
                              (1 - width / root) * norm};
        if (countdown_ < 0) now_ = goal;  // the very first time
        for (std::size_t i = 0; i < now_.size(); ++i) steps_[i] = (goal[i] - now_[i]) / interval;
        countdown_ = interval;
    }

    std::array<double, 4> now_{}, steps_{};
    double first_ = 0, second_ = 0;
    int countdown_ = 0;
};

}  // namespace Zov::N4::Bass
