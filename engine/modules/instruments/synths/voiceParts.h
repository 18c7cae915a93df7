// Small things that the synthesizers share.
#pragma once

#include <algorithm>
#include <cmath>

namespace Zov::N4 {

// Pitches are natural logarithms of frequency ratios.
constexpr float semitone = 0.057762265f;

// Keeps an oscillator's cycles a frame where its phase neither stands nor runs away.
inline float safeIncrement(float increment) {
    return increment > 1e-6f ? std::min(increment, 0.45f) : 1e-6f;
}

// A parabola from 0 to 1 at velocity 127.
inline float velocityCurve(int velocity) {
    const float scaled = 0.0048664f * static_cast<float>(velocity);
    return scaled * (1 + scaled);
}

// How a voice ends that is stolen or killed: its last frame dies away with a time constant of 2.5 ms.
struct LastFrame {
    float left = 0, right = 0;

    bool fadeOut(float* outLeft, float* outRight, int frames, float sampleRate) {  // false when it is over
        const float factor = std::exp(-400 / sampleRate);
        for (int i = 0; i < frames && isAudible(); ++i) {
            outLeft[i] += left *= factor;
            outRight[i] += right *= factor;
        }
        return isAudible();
    }
    bool isAudible() const { return std::abs(left) >= 1e-6f || std::abs(right) >= 1e-6f; }
};

}  // namespace Zov::N4
