#include "engine/modules/space/reverb/Spring.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/dsp/Lanes.h"

namespace Zov::N4 {
namespace {

constexpr float onsets[2][8] = {
    {-0.0526733f, -0.0997314f, -0.111847f, -0.0559692f, 0.063324f, 0.21344f, 0.351898f, 0.447601f},
    {-0.0375366f, -0.0834656f, -0.113251f, -0.0956726f, -0.0178223f, 0.105591f, 0.244446f, 0.366943f},
};

// A tone of 900 Hz swells to its peak, then rises to 5 kHz while it dies away. `time` in milliseconds after the peak.
double chirp(double time) {
    const double level = time < 0 ? 1 + time / 1.1 : std::exp(-time / 2.6);
    const double cycles = time < 0 ? 0.9 * time : 5 * time + 5.33 * (std::exp(-time / 1.3) - 1);
    return -0.95 * level * std::cos(2 * std::numbers::pi * cycles);
}

}  // namespace

std::vector<float> Spring::response(bool for48kHz) {
    std::vector<float> taps(for48kHz ? 266 : 244);
    const double framesPerMillisecond = for48kHz ? 16 : 14.7;
    for (int i = 0; i < std::ssize(taps); ++i) taps[i] = static_cast<float>(chirp(i / framesPerMillisecond - 1.1));
    std::ranges::copy(onsets[for48kHz], taps.begin());
    return taps;
}

void Spring::prepare(float sampleRate) {
    *this = Spring();
    antiAlias_.setPosition(11000 / sampleRate);
    reconstruction_.setPosition(11000 / sampleRate);
    for (; sampleRate > 64000; sampleRate /= 2) decimation_ *= 2;
    std::ranges::copy(response(sampleRate > 46000), taps_.begin());
}

void Spring::convolve(float x) {
    countdown_ = decimation_;
    position_ = (position_ == 0 ? tapCount : position_) - 1;
    history_[position_] = history_[position_ + tapCount] = x;

    const float* const past = &history_[position_];
    const auto products = [&](int first) { return loadLanes(&taps_[first]) * loadLanes(past + first); };
    Lanes sum{};
    for (int i = tapCount - 16; i >= 0; i -= 16)  // the newest last: it has only just been stored
        sum += (products(i + 12) + products(i + 8)) + (products(i + 4) + products(i));
    held_ = sumOfLanes(sum);
}

}  // namespace Zov::N4
