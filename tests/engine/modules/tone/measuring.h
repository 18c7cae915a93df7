// Settings by name, and what a settled module does to a sine.
#pragma once

#include <cmath>
#include <numbers>
#include <string>
#include <utility>
#include <vector>

#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

using Settings = std::vector<std::pair<std::string, float>>;

// Holds its settings from the first frame on.
struct SetModule : RunningModule {
    explicit SetModule(std::string_view type, const Settings& settings = {}, float rate = 48000)
        : RunningModule(type, rate) {
        for (const auto& [key, value] : settings) set(key, value);
        reset();
    }

    // The last half second of one, on the left.
    std::vector<float> answerTo(double hz, float level) {
        const int frames = static_cast<int>(stream.sampleRate());
        const std::vector<float> left = process(sine(frames, hz, level, frames))[0];
        return {left.begin() + frames / 2, left.end()};
    }

    double gainDb(double hz) { return toneDb(answerTo(hz, 0.01f), hz, stream.sampleRate()) + 40; }
};
