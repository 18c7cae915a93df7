// What the tests of this folder do again and again. At 48 kHz, where a sixteenth has 6,000 frames.
#pragma once

#include <algorithm>
#include <cmath>
#include <variant>

#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

constexpr int second = 48000;

using Settings = std::vector<std::pair<const char*, std::variant<double, int, const char*>>>;  // a value or a text

// Set up, then run with zeros for one second, until all has faded in.
struct SetModule : RunningModule {
    SetModule(std::string_view type, const Settings& settings, float sampleRate = second)
        : RunningModule(type, sampleRate) {
        for (const auto& [key, value] : settings) {
            if (const auto* text = std::get_if<const char*>(&value))
                choose(key, *text);
            else
                set(key, static_cast<float>(value.index() == 0 ? std::get<0>(value) : std::get<1>(value)));
        }
        reset();
        process(silence(second));
    }
};

inline StereoSignal clicks(int frames, const std::vector<int>& places) {
    StereoSignal signal = silence(frames);
    for (const int place : places) signal[0][place] = signal[1][place] = 1;
    return signal;
}

inline StereoSignal constant(int frames, float level = 1) {
    return {std::vector(frames, level), std::vector(frames, level)};
}

inline std::span<const float> part(const std::vector<float>& signal, int from, int to) {
    return std::span(signal).subspan(from, to - from);
}

// Where the signal has a peak above the threshold, the highest within three frames.
inline std::vector<int> peaksOf(const std::vector<float>& signal, float threshold) {
    std::vector<int> places;
    for (auto at = signal.begin() + 3; at + 3 < signal.end(); ++at)
        if (*at > threshold && std::max_element(at - 3, at + 4) == at)
            places.push_back(static_cast<int>(at - signal.begin()));
    return places;
}

// In dB: what comes out at `heardHz` when a sine goes in, after it has settled.
inline double toneGain(RunningModule& module, double hz, double heardHz, float level = 0.1f, int side = 0) {
    const StereoSignal out = module.process(sine(second, hz, level));
    return toneDb(part(out[side], second / 2, second), heardHz, second) - 20 * std::log10(level);
}
inline double toneGain(RunningModule& module, double hz) {
    return toneGain(module, hz, hz);
}

inline float largestStep(const std::vector<float>& signal) {
    float largest = 0;
    for (std::size_t i = 1; i < signal.size(); ++i) largest = std::max(largest, std::abs(signal[i] - signal[i - 1]));
    return largest;
}
