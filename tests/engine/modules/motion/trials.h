// What the tests of this folder do again and again. At 48 kHz, where a sixteenth has 6,000 frames.
#pragma once

#include <algorithm>

#include "tests/engine/modules/rig/SetModule.h"
#include "tests/support/signals.h"

constexpr int second = 48000;

// Has run with zeros for one second, until all has faded in.
struct WarmModule : SetModule {
    explicit WarmModule(std::string_view type, const Settings& settings = {}, float sampleRate = second)
        : SetModule(type, settings, sampleRate) {
        process(silence(second));
    }
};

inline StereoSignal clicks(int frames, const std::vector<int>& places) {
    StereoSignal signal = silence(frames);
    for (const int place : places) signal[0][place] = signal[1][place] = 1;
    return signal;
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
