// One bell of fixed width, Q 0.8, with the response of the audio-EQ cookbook's peaking equaliser. It is made of two
// integrators: what they hold fits any frequency, so that a jump doesn't bang.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

class PeakFilter {
public:
    // `gain` is a factor above 0; 1 passes everything. Frequencies stop at 0.49 of the rate. The past is kept.
    void init(float frequency, float gain, float sampleRate) {
        const float damping = 1.25f / std::sqrt(gain);
        slope_ = std::tan(std::numbers::pi_v<float> * std::min(frequency / sampleRate, 0.49f));
        scale_ = 1 / (1 + slope_ * (slope_ + damping));
        boost_ = (gain - 1) * damping;
    }
    void clear() { band_ = low_ = 0; }

    float process(float input) {
        const float band = (band_ + (input - low_) * slope_) * scale_, low = low_ + band * slope_;
        band_ = 2 * band - band_;
        low_ = 2 * low - low_;
        return input + band * boost_;
    }

private:
    float slope_ = 0, scale_ = 1, boost_ = 0;
    float band_ = 0, low_ = 0;  // the integrators
};
