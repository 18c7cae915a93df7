// What all of the group are asked: their gain at some frequencies, and how they take a knob that jumps.
#include <gtest/gtest.h>

#include <cmath>

#include "tests/engine/modules/rig/SetModule.h"
#include "tests/support/signals.h"

namespace {

Settings allBands(float value) {
    Settings settings;
    for (const char* band : {"31", "63", "125", "250", "500", "1k", "2k", "4k", "8k", "16k"})
        settings.emplace_back(std::string("Band") + band, value);
    return settings;
}

TEST(Tone, GainsOfQuietSines) {
    const struct {
        const char* type;
        Settings settings;
        std::vector<std::pair<double, double>> gains;  // Hz, dB
    } cases[] = {
        {"VintageFilter", {}, {{100, -0.01}, {8000, -78.4}}},
        {"KillEQ", {}, {{50, 0}, {200, 0}, {15000, 0}}},
        {"KillEQ", {{"Mid", 1}}, {{1000, -49.5}, {8000, 0}}},
        {"GraphicEQ", {}, {{8000, 2.3}}},
        {"GraphicEQ", allBands(1), {{1000, 16.1}}},
        {"GraphicEQ", allBands(0), {{1000, -16.0}}},
        {"ThreeBandEQ", {{"LowGain", 1}}, {{30, 14.75}, {1000, 1.66}}},
        {"ThreeBandEQ", {{"MidGain", 0}}, {{800, -15}}},
        {"Enhancer", {{"HighGain", 1}}, {{3000, 3.60}}},
        {"AmpSimulator", {{"CabModel", 0}}, {{1000, -3.90}, {8000, -7.1}}},
        {"FuzzWah", {{"FilterMode", 0}}, {{1000, 11.15}, {3000, -19.2}}},
        {"SaturationFilter", {{"FilterType", 1}}, {{1000, 0.66}, {15000, -1.2}}},
        {"ParametricEQ", {{"HighMidGain", 1}}, {{2000, 18}}},
        {"ParametricEQ", {{"LowCutIn", 1}, {"LowCutType", 1}, {"LowCutFreq", 0.5f}}, {{400, -3.0}, {100, -48.2}}},
        {"ParametricEQ", {{"HighCutIn", 1}, {"HighCutType", 0.67f}, {"HighCutFreq", 0}}, {{120, -3.9}}},
        {"ParametricEQ", {{"LowGain", 1}, {"LowType", 1}, {"Gain", 0}}, {{100, -2}, {10000, -20}}},
    };
    for (const auto& c : cases)
        for (const auto& [hz, expected] : c.gains)
            EXPECT_NEAR(SetModule(c.type, c.settings).gainDb(hz), expected, 0.1) << c.type << " at " << hz;
}

TEST(Tone, SomeAreTransparentAtRest) {
    for (const char* type : {"ParametricEQ", "SurroundParametricEQ", "ThreeBandEQ", "Enhancer"}) {
        const StereoSignal in = noise(2000), out = SetModule(type).process(in);
        for (int i = 0; i < 2000; ++i) ASSERT_NEAR(out[1][i], in[1][i], 1e-5) << type;
    }
}

TEST(Tone, JumpsThatCouldBlast) {
    const struct {
        const char* type;
        Settings settings;
        const char* key;
        float to;
        double hz;
        float limit;
    } cases[] = {
        {"AmpSimulator", {{"Drive", 1}}, "Drive", 0, 200, 1},
        {"KillEQ", {}, "FreqOffset", 0, 8000, 1.5f},
        {"ParametricEQ", {{"HighCutIn", 1}, {"HighCutType", 1}}, "HighCutFreq", 0, 5000, 0.75f},
    };
    for (const auto& c : cases)
        for (const int block : {64, 512}) {
            SetModule module(c.type, c.settings);
            module.process(sine(4800, c.hz));
            module.set(c.key, c.to);
            EXPECT_LT(peakOf(module.process(sine(24000, c.hz), block)), c.limit) << c.type << " in blocks of " << block;
        }
}

class EveryKnob : public testing::TestWithParam<const char*> {};

TEST_P(EveryKnob, JumpsFromEndToEndWithoutGettingLoud) {
    // So that each knob has something to work on.
    const Settings stagesOn = {
        {"LowCutIn", 1},      {"LowCutType", 1},        {"HighCutIn", 1},  {"HighCutType", 1}, {"LowGain", 0.7f},
        {"LowMidGain", 0.7f}, {"HighMidGain", 0.7f},    {"MidGain", 0.7f}, {"HighGain", 0.7f}, {"Harmonics", 0.5f},
        {"Drive", 0.5f},      {"DistortionGain", 0.3f}, {"Fuzz", 1},       {"AntiAlias", 1}};
    SetModule module(GetParam());
    const int count = module->getParameterCount(false);
    for (int i = 0; i < count; ++i)
        for (const Setting& setting : stagesOn)
            if (setting.key == module->getParameterInfo(i)->key) module.set(setting.key, setting.value);

    StereoSignal music = noise(14400, 0.15f);
    const StereoSignal bass = sine(14400, 110, 0.3f);
    for (int side : {0, 1})
        for (int i = 0; i < 14400; ++i) music[side][i] += bass[side][i];
    for (int i = 0; i < count; ++i) {
        const std::string key = module->getParameterInfo(i)->key;
        const float usual = module->getParameter(i);
        float settled = 0, jumping = 0;
        for (const float from : {0.0f, 1.0f}) {
            module->setParameter(i, from);
            module.reset();
            settled = std::max(settled, peakOf(std::span(module.process(music)[0]).last(7200)));
            module->setParameter(i, 1 - from);
            jumping = std::max(jumping, peakOf(module.process(music)));
        }
        // Two gains that make up for each other glide apart.
        EXPECT_LT(20 * std::log10(jumping / settled), key == "Headroom" ? 21 : 15) << key;
        module->setParameter(i, usual);
    }
}

INSTANTIATE_TEST_SUITE_P(Tone, EveryKnob,
                         testing::Values("ParametricEQ", "ThreeBandEQ", "GraphicEQ", "KillEQ", "Enhancer", "TubeDrive",
                                         "DiodeClip", "FuzzWah", "AmpSimulator", "Decimator", "VintageFilter",
                                         "SaturationFilter"),
                         [](const auto& info) { return std::string(info.param); });

}  // namespace
