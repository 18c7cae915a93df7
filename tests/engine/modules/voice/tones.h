// Voices to sing into the modules, and their pitch afterwards. All at 48 kHz.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>

#include "framework/keyedData.h"
#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

constexpr int second = 48000;

inline double transposed(double hz, double semitones) {
    return hz * std::exp2(semitones / 12);
}

// Band-limited, between -0.3 and 0.3, on both sides. Its vibrato has 5.5 Hz.
inline StereoSignal saw(int frames, double hz, double vibratoCents = 0) {
    constexpr double pi = std::numbers::pi;
    std::vector<float> cycle(8193);
    for (std::size_t i = 0; i < cycle.size(); ++i) {
        const std::complex<double> turn = std::polar(1.0, 2 * pi * static_cast<double>(i) / 8192);
        std::complex<double> overtone = turn;
        for (int k = 1; k * hz < 21000; ++k, overtone *= turn)
            cycle[i] += static_cast<float>(0.6 / pi * overtone.imag() / k);
    }
    StereoSignal signal = silence(frames);
    double place = 0;
    for (int i = 0; i < frames; ++i) {
        const auto whole = static_cast<std::size_t>(place);
        signal[0][i] = signal[1][i] =
            std::lerp(cycle[whole], cycle[whole + 1], static_cast<float>(std::fmod(place, 1)));
        place = std::fmod(
            place + 8192 * transposed(hz, vibratoCents / 100 * std::sin(2 * pi * 5.5 * i / second)) / second, 8192);
    }
    return signal;
}

inline std::span<const float> secondHalf(const std::vector<float>& signal) {
    return std::span(signal).subspan(signal.size() / 2);
}

// How far the fundamental lies from `hz`, by the turn of its phase within a period. Infinite when no tone there
// comes within 12 dB of the whole signal. Needs some five periods.
inline double centsOff(std::span<const float> signal, double hz) {
    const auto period = static_cast<std::size_t>(second / hz), length = signal.size() - period;
    const auto toneFrom = [&](std::size_t first) {
        std::complex<double> sum;
        for (std::size_t i = 0; i < length; ++i) {
            const double window = std::sin(std::numbers::pi * static_cast<double>(i) / static_cast<double>(length));
            sum += signal[first + i] * window * window *
                   std::polar(1.0, -2 * std::numbers::pi * hz * static_cast<double>(first + i) / second);
        }
        return sum * 4.0 / static_cast<double>(length);
    };
    const auto early = toneFrom(0), late = toneFrom(period);
    if (!(20 * std::log10(std::abs(early)) > std::max(levelDb(signal) - 12, -60.0))) return INFINITY;
    return 1200 *
           std::log2(1 + std::arg(late / early) / (2 * std::numbers::pi) * second / static_cast<double>(period) / hz);
}

// Runs one signal through in pieces, with something to do before each.
template <typename Between>
StereoSignal processInPieces(RunningModule& module, const StereoSignal& input, int piece, Between between) {
    StereoSignal output;
    for (int at = 0; at + piece <= static_cast<int>(input[0].size()); at += piece) {
        between(at / piece);
        const auto cut = [&](int side) { return std::vector(&input[side][at], &input[side][at] + piece); };
        const StereoSignal done = module.process({cut(0), cut(1)});
        for (int side = 0; side < 2; ++side)
            output[side].insert(output[side].end(), done[side].begin(), done[side].end());
    }
    return output;
}
