// For what counts in frames by design: a fade of so much a frame, or noise that is read frame by frame.
#pragma once

#include <algorithm>
#include <cmath>

namespace Zov::N4 {

// How many frames of 44.1 or 48 kHz one frame lasts: 1 there and below, a half at twice these rates.
inline float standardFrames(float sampleRate) {
    return 1 / std::max(1.0f, std::round(sampleRate / 46000));
}

}  // namespace Zov::N4
