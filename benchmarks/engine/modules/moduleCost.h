// What a module costs by itself, in a real patch at 48 kHz while the song runs. Every registered module is measured as
// it comes: effects with noise, instruments with eight keys, MIDI parts with eight keys in blocks of 64 frames. A file
// beside this one may tell how a module is to be played instead, and add figures:
//
//     const PlayedAs allSections("ParametricEQ", {.values = {{"Gain1", 0.7f}, {"Gain2", 0.3f}}});
//
//     const Benchmark choir("modules/voice/choir", [] {
//         const ModuleCost cost = moduleCost("VocalDoubler", {.values = {{"Voices", 1}}});
//         show("VocalDoubler, 32 voices", cost.coreShare, "% of a core", atMost(1.5));
//     });
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "benchmarks/bench.h"
#include "framework/kxDSP.h"

struct Playing {
    std::vector<std::pair<std::string, float>> values = {};    // by key, normalised; set after each reset
    std::function<void(kxDSP&)> setUp = {};                    // once, before the values: for patterns and files
    std::vector<int> keys = {48, 52, 55, 59, 62, 65, 69, 72};  // held from the start
    double seconds = 2;                                        // from a reset; the cost is the mean over this time
    std::string children = {};                                 // parts below the module, as N4Part elements
};

struct PlayedAs {
    PlayedAs(const std::string& type, Playing playing);
};

struct ModuleCost {
    double cycles = 0;     // a frame
    double coreShare = 0;  // percent
    bool sounded = false;
};

// The same passage is played again and again, and each short stretch of it counts with its best time: work that comes
// only now and then is in the figure, other programs on the machine are not. What an empty patch takes is left out.
ModuleCost moduleCost(const std::string& type, const Playing& playing);
const ModuleCost& moduleCost(const std::string& type);  // played as told above; measured once
