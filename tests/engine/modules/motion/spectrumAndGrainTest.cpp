// The frequency shifter, the spectral effect and the granular delay.
#include "framework/keyedData.h"
#include "tests/engine/modules/motion/trials.h"

namespace {

TEST(FrequencyShifter, MovesEachSideByTheSameHertzAndLeavesNoMirrorImage) {
    const struct {
        const char* mode;
        int side;
        bool up, down;
    } cases[] = {{"Up", 0, true, false},     {"Up", 1, true, false},     {"Down", 1, false, true},
                 {"Stereo", 0, false, true}, {"Stereo", 1, true, false}, {"Up & Down", 0, true, true}};
    for (const auto& [mode, side, up, down] : cases) {
        WarmModule module("FrequencyShifter", {{"Freq", 2.0 / 3}});  // 100 Hz
        module.choose("Mode", mode);
        for (const double hz : {500, 9000}) {
            for (const auto& [shift, heard] : {std::pair(100, up), std::pair(-100, down), std::pair(0, false)}) {
                const double gain = module.gainDb(hz, hz + shift, 0.1f, side);
                EXPECT_TRUE(heard ? std::abs(gain) < 0.2 : gain < -50) << mode << side << " " << shift << ": " << gain;
            }
        }
    }
}

TEST(FrequencyShifter, FeedbackShiftsAgain) {
    WarmModule module("FrequencyShifter", {{"Freq", 2.0 / 3}, {"Feedback", 0.5}});
    EXPECT_NEAR(module.gainDb(1000, 1300), 40 * std::log10(0.475), 0.2);
}

TEST(FrequencyShifter, ASlowShiftWithFullFeedbackDoesntRunAway) {
    SetModule module("FrequencyShifter", {{"Freq", 1.0 / 6}, {"Feedback", 1}});  // a turn in ten seconds
    EXPECT_LT(peakOf(module.process(noise(11 * second, 0.25f))), 4);
}

constexpr float soft = 0.01f;  // below the limit of a band

TEST(Spectral, WetAndDryBothComeAfterTheLatencyOnTheirOwnSide) {
    for (const auto& [mix, gain] : {std::pair(0, 1.0f), std::pair(1, 1.125f)}) {
        WarmModule module("Spectral", {{"Mix", mix}});
        EXPECT_EQ(ask<std::int32_t>(*module, DataKey::Latency), 2048);
        const StereoSignal in{sine(10000, 1000, soft)[0], sine(10000, 3333, soft)[0]}, out = module.process(in);
        for (int side = 0; side < 2; ++side)
            for (int i = 6000; i < 10000; ++i) ASSERT_NEAR(out[side][i], gain * in[side][i - 2048], soft / 200);
    }
}

TEST(Spectral, KeepsOrRemovesBands) {
    const struct {
        Settings settings;
        double kept, removed;
    } cases[] = {{{{"MinFreq", 0.5}}, 1000, 400},  // 632 Hz
                 {{{"MaxFreq", 0.5}}, 400, 1000},
                 {{{"MinFreq", 0.7}, {"MaxFreq", 0.5}}, 4000, 1000},
                 {{{"HarmOn", 1}, {"Harm", 0.5}}, 1320, 1100}};
    for (const auto& [settings, kept, removed] : cases) {
        WarmModule module("Spectral", settings);
        module.noteOn(69);
        EXPECT_NEAR(module.gainDb(kept, kept, soft), 1, 0.2) << kept;
        EXPECT_LT(module.gainDb(removed, removed, soft), -40) << removed;
    }
}

TEST(Spectral, GatesLimitsAndWidens) {
    WarmModule gated("Spectral", {{"MinLev", 0.7}});
    EXPECT_LT(gated.gainDb(1000, 1000, 0.001f), -100);
    EXPECT_NEAR(gated.gainDb(1000, 1000, 0.5f), -27.4, 0.1);

    StereoSignal mono = noise(2 * second, soft);
    mono[1] = mono[0];
    const auto plain = WarmModule("Spectral").process(mono);
    const auto wide = WarmModule("Spectral", {{"Stereo", 1}}).process(mono);
    EXPECT_NEAR(levelDb(wide[0]) - levelDb(plain[0]), -4, 0.5);
    std::vector<float> side(mono[0].size());
    std::ranges::transform(wide[0], wide[1], side.begin(), std::minus());
    EXPECT_GT(levelDb(side), levelDb(wide[0]) - 3);
}

TEST(Spectral, DissolvesAnewOnTheBeatOfThePresentTempo) {
    WarmModule module("Spectral", {{"Dissolve", 0.1}, {"Sync", 1}, {"Rate", "1/4"}});
    module.setTempo(60);
    const auto out = module.process(sine(8 * second, 1000, soft));
    int changes = 0;
    for (const auto& channel : out) {
        std::vector<bool> changedInHalfSecond;
        for (int at = second / 4; at + second < 8 * second; at += second / 2) {
            const float before = peakOf(part(channel, at, at + 480));
            changedInHalfSecond.push_back(std::abs(peakOf(part(channel, at + 24000, at + 24480)) - before) > soft / 20);
        }
        for (std::size_t i = 0; i < changedInHalfSecond.size(); i += 2) EXPECT_FALSE(changedInHalfSecond[i]) << i;
        changes += static_cast<int>(std::ranges::count(changedInHalfSecond, true));
    }
    EXPECT_GE(changes, 8);
}

TEST(GrainCloud, ShiftsThePitchAtTheSameLevel) {
    WarmModule octave("GrainCloud", {{"Pitch", 1}});
    EXPECT_NEAR(octave.gainDb(500, 1000), 0, 0.3);
    WarmModule snapped("GrainCloud", {{"Pitch", 0.2}, {"PitchQuantize", "Octaves"}, {"Direction", "Reverse"}});
    EXPECT_NEAR(snapped.gainDb(1000, 500), 0, 0.3);
}

TEST(GrainCloud, DelaysAndScatters) {
    const auto delayed = WarmModule("GrainCloud", {{"Delay", 0.25}}).process(clicks(second, {100}));
    EXPECT_EQ(peaksOf(delayed[0], 0.2f), std::vector{12101});

    WarmModule module("GrainCloud", {{"Rate", 0.8}, {"RandomDelay", 0.3}, {"RandomPan", 1}, {"Length", 0.9}});
    const auto scattered = module.process(clicks(second, {100}));
    EXPECT_GE(peaksOf(scattered[0], 0.05f).size(), 3u);
    EXPECT_NE(scattered[0], scattered[1]);
}

TEST(GrainCloud, FullFeedbackHoldsTheSoundWithoutRunningAway) {
    WarmModule held("GrainCloud", {{"Feedback", 1}, {"FeedbackDelay", 0.25}});
    held.process(sine(second / 4, 500, 0.25f));
    held.render(4 * second);
    EXPECT_GT(peakOf(held.render(second / 4)), 0.15);

    WarmModule inTime("GrainCloud", {{"Attack", 0}, {"Feedback", 1}, {"FeedbackDelay", "100"}});
    EXPECT_LT(peakOf(inTime.process(noise(8 * second, 0.25f))), 30);
}

TEST(GrainCloud, ALongerFeedbackDelayBringsNothingOldBack) {
    WarmModule module("GrainCloud", {}, 8000);
    module.process(noise(20 * 8000));
    module.process(silence(8000));
    module.set("FeedbackDelay", 1);
    EXPECT_LT(peakOf(module.process(silence(5 * 8000))), 1e-4);
}

}  // namespace
