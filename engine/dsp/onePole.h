// Coefficients of first-order filters.
#pragma once

#include <algorithm>

// For state += (input - state) * coefficient with its corner at `frequency`, a fraction of the sample rate: close to
// 1 - exp(-2 pi frequency) where one hears it. Stops at half the sample rate, and so stays below 0.93.
template <typename Number>
Number onePoleCoefficient(Number frequency) {
    frequency = std::min(frequency, Number(0.5));
    return frequency * (Number(17.7) * (frequency * frequency - frequency) + Number(6.2831853071795865));
}

// For y = gain * (x +- previous x) + feedback * previous y, a low-pass with + and a high-pass with -, exact at its
// corner.
struct BilinearOnePole {
    float feedback, lowPassGain, highPassGain;
};
BilinearOnePole bilinearOnePole(float frequency, float lowest = 0.0004f);  // fractions of half the sample rate
