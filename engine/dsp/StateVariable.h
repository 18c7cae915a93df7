// A two-pole filter of two integrators in a loop: high-pass, band-pass and low-pass at once.
#pragma once

#include <cmath>
#include <numbers>

// Of floats, or of Lanes. Coefficient and damping (1 / Q) are the caller's and may change with every frame.
template <typename Number = float>
struct StateVariable {
    Number band = {}, low = {};

    // The high-pass. Stable while coefficient * (coefficient + 2 damping) < 4.
    template <typename Coefficient, typename Damping>
    Number process(Number x, Coefficient coefficient, Damping damping) {
        const Number high = x - damping * band - low;
        band += coefficient * high;
        low += coefficient * band;
        return high;
    }
};

// Puts the band's peak at `frequency`, a fraction of the sample rate; exactly there when the input is the sum of two
// successive samples. Stops short of half the sample rate, so that the filter is stable for any damping.
inline float stateVariableCoefficient(float frequency, float damping) {
    const float sine = std::sin(std::numbers::pi_v<float> * std::fmin(frequency, 0.49f));
    const float square = sine * sine, shift = square * damping;  // (1 - cos 2x) / 2, exact at low frequencies too
    return std::sqrt(shift * shift + 4 * square) - shift;
}
