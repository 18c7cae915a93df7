// What modules that follow a signal's level have in common. Their followers are doubles: a float that approaches its
// goal over seconds stops short of it, where its steps get lost in rounding.
#pragma once

#include <cmath>

#include "engine/dsp/Meter.h"
#include "framework/realtime.h"

namespace Zov::N4 {

// For state += (goal - state) * coefficient, which covers 63 % of the way in that time.
inline double followerCoefficient(double seconds, float sampleRate) {
    return -std::expm1(-1 / (seconds * sampleRate));
}

// What isn't a number, or is so large that any gain would make it infinite, counts as silence.
inline float soundOrSilence(float sample) {
    return std::abs(sample) < 1e30f ? sample : 0;
}

// The lowest gain since the last read; the same again when no block has come since.
class GainMeter {
public:
    void lowerTo(double gain) { lowest_.lowerTo(static_cast<float>(gain)); }
    float read() {
        if (const float lowest = lowest_.take(); lowest < nothingNew) shown_ = lowest;
        return shown_;
    }
    void reset() {
        lowest_.reset();
        shown_ = 1;
    }

private:
    static constexpr float nothingNew = 2;
    Meter lowest_{nothingNew};
    Relaxed<float> shown_ = 1.0f;
};

}  // namespace Zov::N4
