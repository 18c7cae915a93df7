#pragma once

#include <span>

// Hz, from the rising zero crossings of a wave that has one in each period.
inline double pitchOf(std::span<const float> signal, double sampleRate = 48000) {
    double first = 0, last = 0;
    int crossings = 0;
    for (std::size_t i = 1; i < signal.size(); ++i)
        if (signal[i - 1] < 0 && signal[i] >= 0) {
            last = static_cast<double>(i) - signal[i] / (signal[i] - signal[i - 1]);
            if (crossings++ == 0) first = last;
        }
    return crossings < 2 ? 0 : (crossings - 1) * sampleRate / (last - first);
}
