#include "engine/dsp/onePole.h"

#include <algorithm>
#include <cmath>
#include <numbers>

BilinearOnePole bilinearOnePole(float frequency, float lowest) {
    const float angle = std::clamp(frequency, lowest, 0.999f) * (std::numbers::pi_v<float> / 2);
    const float c = std::cos(angle), s = std::sin(angle), feedback = (c - s) / (c + s);
    return {feedback, (1 - feedback) / 2, (1 + feedback) / 2};
}
