#include <gtest/gtest.h>

#include "framework/keyedData.h"
#include "tests/engine/modules/rig/SetModule.h"
#include "tests/support/signals.h"

namespace {

// The level of a sine over time, in steps of 10 ms.
std::vector<double> levels(RunningModule& module, double hz, int steps, float level = 0.01f) {
    const std::vector<float> out = module.process(sine(480 * steps, hz, level))[0];
    std::vector<double> levels;
    for (int i = 0; i < steps; ++i) levels.push_back(levelDb(std::span(out).subspan(480 * i, 480)));
    return levels;
}

TEST(VintageFilter, EachModeHasItsSlopesAndIsReachedByWalking) {
    const struct {
        const char* mode;
        double below, above;  // dB an octave
    } cases[] = {{"HP", 12, 0}, {"LP18", 0, -18}, {"BP", 6, -6}, {"LP12", 0, -12}, {"LP24", 0, -24}};
    SetModule filter("VintageFilter", {{"Resonance", 0}});
    for (const auto& c : cases) {
        filter.choose("Mode", c.mode);
        EXPECT_LT(peakOf(filter.process(sine(24000, 100, 0.01f))), 0.02f);
        EXPECT_NEAR(filter.gainDb(160) - filter.gainDb(80), c.below, 1.5) << c.mode;
        EXPECT_NEAR(filter.gainDb(8000) - filter.gainDb(4000), c.above, 1.5) << c.mode;
    }
}

TEST(VintageFilter, SingsAtItsCutoffAndThenNeverRests) {
    SetModule filter("VintageFilter", {{"Resonance", 1}});
    filter.process(noise(480));
    filter.render(48000);
    const std::vector<float> song = filter.render(48000)[0];
    int turns = 0;
    for (int i = 1; i < 48000; ++i) turns += song[i - 1] < 0 && song[i] >= 0;
    EXPECT_NEAR(turns, 632, 40);
    EXPECT_GT(levelDb(song), -40);
    EXPECT_FALSE(filter.isSilent());
}

TEST(Filters, FollowTheSongWhereverItStands) {
    const struct {
        const char* type;
        Settings settings;
        const char* rateKey;
        int top;  // steps after the beat
    } cases[] = {
        {"VintageFilter", {{"LfoSync", 1}, {"LfoDepth", 0.4f}}, "LfoRate", 12},
        {"FuzzWah", {{"FilterMode", 0}, {"ModDepth", 0.75f}}, "ModRate", 13},
    };
    for (const auto& c : cases)
        for (const double position : {0.0, 3.5, -6.5, -1e9}) {
            SetModule filter(c.type, c.settings);
            filter.choose(c.rateKey, "4");
            filter.jumpTo(position);
            filter.process(sine(position == std::floor(position) ? 72000 : 60000, 4000, 0.01f));
            const std::vector<double> beat = levels(filter, 4000, 50);
            const auto [lowest, highest] = std::ranges::minmax_element(beat);
            EXPECT_NEAR(highest - beat.begin(), c.top, 1) << c.type << " from " << position;
            EXPECT_GT(*highest - *lowest, 15) << c.type;
        }
}

TEST(Filters, OpenWithTheLevel) {
    for (const auto& [type, settings] :
         {std::pair<const char*, Settings>("VintageFilter", {{"EnvDepth", 0.7f}}),
          {"FuzzWah", {{"FilterMode", 0}, {"Pedal", 0}, {"ModMode", 1}, {"ModRate", 1}, {"ModDepth", 0.8f}}}}) {
        SetModule filter(type, settings);
        const double loud = levels(filter, 3000, 30, 0.1f).back() + 20,
                     quiet = levels(filter, 3000, 300, 0.001f).back() + 60;
        EXPECT_GT(loud, quiet + 20) << type;
    }
}

TEST(FuzzWah, TheOrderDecidesWhetherTheWahTamesTheFuzz) {
    const auto fifth = [](float order) {
        return toneDb(SetModule("FuzzWah", {{"Fuzz", 1}, {"Order", order}, {"FilterMode", 0}}).answerTo(700, 0.3f),
                      3500, 48000);
    };
    EXPECT_GT(fifth(1), fifth(0) + 15);
}

TEST(FuzzWah, StaysStableAtTheLowestSampleRate) {
    SetModule wah("FuzzWah", {{"Pedal", 1}, {"MaxFreq", 1}, {"MaxReso", 0}}, 8000);
    EXPECT_LT(peakOf(wah.process(noise(8000))), 10);
}

TEST(FuzzWah, InASendItFollowsTheLevel) {
    SetModule wah("FuzzWah");
    EXPECT_TRUE(tell(*wah, DataKey::FullyWet));
    EXPECT_EQ(wah->getParameter(wah.indexOf("ModMode")), 1);
}

TEST(SaturationFilter, BothEnginesHaveTheResponsesAndResonate) {
    const struct {
        const char* response;
        double below, above;  // dB an octave
    } cases[] = {{"LP4", 0, -24}, {"LP1", 0, -6}, {"BP4", 12, -12}, {"HP2", 12, 0}, {"HP1_LP2", 6, -12}, {"BR2", 0, 0}};
    constexpr float oneKilohertz = 0.492f;
    for (const float engine : {0.0f, 1.0f}) {
        SetModule filter("SaturationFilter",
                         {{"FilterType", engine}, {"CutoffFrequency", oneKilohertz}, {"ResonanceFactor", 0}});
        for (const auto& c : cases) {
            filter.choose("FilterAlgorithm", c.response);
            EXPECT_NEAR(filter.gainDb(240) - filter.gainDb(120), c.below, 2) << c.response << " " << engine;
            EXPECT_NEAR(filter.gainDb(8000) - filter.gainDb(4000), c.above, 3) << c.response << " " << engine;
        }
        filter.choose("FilterAlgorithm", "LP4");
        const double calm = filter.gainDb(1020);
        filter.set("ResonanceFactor", 0.8f);
        EXPECT_GT(filter.gainDb(1020), calm + 12) << engine;
    }
}

TEST(SaturationFilter, BitCrushSilencesWhatIsBelowHalfItsStep) {
    const Settings crush = {{"DistortionMode", 0.2f}, {"DistortionGain", 0.5f}};
    EXPECT_LT(peakOf(SetModule("SaturationFilter", crush).answerTo(440, 0.1f)), 1e-6f);
    EXPECT_GT(peakOf(SetModule("SaturationFilter", crush).answerTo(440, 0.5f)), 0.3f);
}

TEST(SaturationFilter, ResampleHoldsValues) {
    const std::vector<float> out =
        SetModule("SaturationFilter", {{"DistortionMode", 0}, {"DistortionGain", 0.5f}}).answerTo(437, 0.5f);
    int changes = 0;
    for (std::size_t i = 1; i < out.size(); ++i) changes += out[i] != out[i - 1];
    EXPECT_NEAR(changes, 1000, 2);
}

TEST(SaturationFilter, AnotherSaturationComesInADip) {
    SetModule filter("SaturationFilter");
    const double before = levels(filter, 1000, 10, 0.3f).back();
    filter.choose("DistortionMode", "Hard Clip");
    const std::vector<float> out = filter.process(sine(2400, 1000, 0.3f), 48)[0];
    EXPECT_LT(peakOf(std::span(out).subspan(470, 50)), 0.002f);
    EXPECT_NEAR(levelDb(std::span(out).last(1200)), before, 0.5);
}

}  // namespace
