// Finds the period of a short stretch of audio by windowed autocorrelation. Allocates in setup() only.
#pragma once

#include <vector>

namespace Zov::N4 {

class PitchCorrelator {
public:
    void setup(int taps, int lags);
    // The period in samples, or count when there is none; confidence is about 0..1. Searches lags 3..count - 1 and
    // reads taps + count - 1 samples. count is at most lags + 1.
    float evaluate(const float* samples, int count, float& confidence);
    // How well the last stretch fits itself this many samples later, for lags that were searched.
    float correlationAt(float lag) const { return correlation_[static_cast<std::size_t>(lag + 0.5f)]; }

private:
    std::vector<float> window_, reference_, correlation_;
};

}  // namespace Zov::N4
