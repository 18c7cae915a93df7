// A module that is set up in one line, and what it does to a sine.
#pragma once

#include <concepts>
#include <string>
#include <vector>

#include "tests/engine/modules/rig/RunningModule.h"

struct Setting {
    template <std::convertible_to<float> Number>
    Setting(std::string key, Number normalised) : key(std::move(key)), value(static_cast<float>(normalised)) {}
    Setting(std::string key, std::string shown) : key(std::move(key)), text(std::move(shown)) {}

    std::string key;
    float value = 0;
    std::string text;  // counts when it isn't empty
};
using Settings = std::vector<Setting>;
Settings operator+(Settings first, const Settings& second);

// In their order, as a user would: what glides is then on its way.
void setAll(RunningModule& module, const Settings& settings);

// Holds its settings from the first frame on.
struct SetModule : RunningModule {
    explicit SetModule(std::string_view type, const Settings& settings = {}, float sampleRate = 48000);

    // These play a sine for one second, and tell of its second half.
    std::vector<float> answerTo(double hz, float level, int side = 0);
    double gainDb(double hz, double heardHz, float level = 0.01f, int side = 0);  // from the one to the other
    double gainDb(double hz) { return gainDb(hz, hz); }
};
