// A clipper without memory that bends over gently.
#pragma once

#include <algorithm>
#include <cmath>

// Straight up to 1 - knee, level at 1 from 1 + knee on, and a parabola between. The drives come before it.
class SoftKneeClipper {
public:
    constexpr SoftKneeClipper() = default;
    constexpr explicit SoftKneeClipper(float knee, float positiveDrive = 1, float negativeDrive = 1)
        : positiveDrive_(positiveDrive),
          negativeDrive_(negativeDrive),
          knee_(knee),
          bend_(0.25f / std::max(knee, 1e-6f)) {}

    float operator()(float x) const {
        const float size = std::min(std::abs(x) * (x >= 0 ? positiveDrive_ : negativeDrive_), 1 + knee_);
        const float over = std::max(size - (1 - knee_), 0.0f);
        return std::copysign(size - over * over * bend_, x);
    }

private:
    float positiveDrive_ = 1, negativeDrive_ = 1, knee_ = 0, bend_ = 0;
};
