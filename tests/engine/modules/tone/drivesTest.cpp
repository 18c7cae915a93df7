#include <gtest/gtest.h>

#include <numbers>
#include <set>

#include <cmath>

#include "tests/engine/modules/rig/SetModule.h"
#include "tests/support/signals.h"

namespace {

TEST(Drives, AddOddAndEvenHarmonicsAndKeepTheLevel) {
    const std::pair<const char*, Settings> cases[] = {
        {"TubeDrive", {{"Drive", 0.5f}}},
        {"AmpSimulator", {{"Drive", 0.6f}, {"SoftClip", 0.5f}, {"Bias", 0.5f}}},
        {"FuzzWah", {{"Fuzz", 1}, {"Wah", 0}}},
        {"SaturationFilter", {{"DistortionGain", 0.7f}, {"OutputGain", 0.25f}}},
    };
    for (const auto& [type, settings] : cases) {
        const std::vector<float> out = SetModule(type, settings).answerTo(440, 0.25f);
        const double first = toneDb(out, 440, 48000);
        EXPECT_NEAR(levelDb(out), -15, 6) << type;
        EXPECT_GT(toneDb(out, 880, 48000), first - 40) << type;
        EXPECT_GT(toneDb(out, 1320, 48000), first - 40) << type;
    }
}

TEST(Drives, StartWithoutAClick) {
    for (const char* type : {"TubeDrive", "AmpSimulator"})
        EXPECT_LT(peakOf(SetModule(type).process(silence(4800))), 0.01f) << type;

    SetModule amp("AmpSimulator", {{"Bias", 0.5f}});
    amp.process(silence(3 * 48000));
    amp.set("Stereo", 1);
    EXPECT_LT(peakOf(amp.process(silence(4800))), 0.01f);
}

TEST(AmpSimulator, ACabinetWritesItsValuesOnlyWhenItIsChosen) {
    RunningModule amp("AmpSimulator");
    const int low = amp.indexOf("LowF");
    EXPECT_EQ(amp->getParameter(low), 0.152f);
    amp.choose("CabModel", "1x15\" Bass");
    EXPECT_EQ(amp->getParameter(low), 0.212f);
    amp.set("LowF", 0.75f);
    amp.setSampleRate(44100);
    amp.load(amp.save());
    EXPECT_EQ(amp->getParameter(low), 0.75f);
}

TEST(AmpSimulator, TheLeastDriveIsNoLouderThanNone) {
    const auto loudest = [](float drive) {
        return peakOf(SetModule("AmpSimulator", {{"Drive", drive}, {"TopBoost", 1}}).answerTo(3000, 1));
    };
    EXPECT_LT(loudest(1 / 127.f), loudest(0));
}

TEST(AmpSimulator, HowlsUntilThePatchIsDisabled) {
    SetModule amp("AmpSimulator", {{"Feedback", 1}, {"TopBoost", 1}});
    const auto howl = [&] {
        amp.process(noise(480));
        return peakOf(std::span(amp.process(silence(48000))[0]).last(4800));
    };
    EXPECT_GT(howl(), 1);
    amp->patchDisabled();
    EXPECT_LT(howl(), 0.001f);
    amp.set("Feedback", 1);
    EXPECT_GT(howl(), 1);
}

TEST(DiodeClip, AddsASquareThatFollowsTheLevel) {
    const auto solo = [](float level) { return SetModule("DiodeClip", {{"Solo", 1}}).answerTo(1000, level); };
    const std::vector<float> loud = solo(0.5f), quiet = solo(0.05f);
    EXPECT_GT(toneDb(loud, 3000, 48000), toneDb(loud, 1000, 48000) - 3);
    EXPECT_LT(toneDb(loud, 2000, 48000), toneDb(loud, 3000, 48000) - 40);
    EXPECT_NEAR(levelDb(loud) - levelDb(quiet), 20, 0.1);

    const StereoSignal in = sine(2000, 700), wide = SetModule("DiodeClip", {{"Wide", 1}}).process(in);
    for (int i = 0; i < 2000; ++i) ASSERT_NEAR(wide[0][i] + wide[1][i], 2 * in[0][i], 1e-5);
}

TEST(DiodeClip, IsAsLoudAtEveryRate) {
    const auto square = [](float rate) {
        return toneDb(SetModule("DiodeClip", {{"Solo", 1}}, rate).answerTo(3000, 0.5f), 3000, rate);
    };
    for (const float rate : {88200, 96000, 192000}) EXPECT_NEAR(square(rate), square(48000), 0.5) << rate;
}

TEST(DiodeClip, OversamplingLowersTheAliasing) {
    const auto alias = [](float on) {  // the 15th harmonic, folded
        return toneDb(SetModule("DiodeClip", {{"Solo", 1}, {"Oversampling", on}}).answerTo(2903, 0.5f),
                      48000 - 15 * 2903, 48000);
    };
    EXPECT_LT(alias(1), alias(0) - 10);
}

TEST(Enhancer, AddsEvenHarmonicsOfEitherSign) {
    const auto added = [](float phase) {
        return SetModule("Enhancer", {{"Harmonics", 1}, {"HarmPhase", phase}}).answerTo(2000, 0.1f);
    };
    const std::vector<float> plus = added(0), minus = added(1), plain = SetModule("Enhancer").answerTo(2000, 0.1f);
    EXPECT_NEAR(toneDb(plus, 4000, 48000), 20 * std::log10(0.1 * 4 * 2 / (3 * std::numbers::pi)), 1);
    for (int i = 0; i < 100; ++i) ASSERT_NEAR(plus[i] + minus[i], 2 * plain[i], 1e-5);
}

// The held values, from under the DC blocker.
std::vector<float> heldValues(std::vector<float> out) {
    double dc = 0;
    for (float& y : out) y += static_cast<float>(dc += y * (100 / 48000.0) / (1 - 100 / 48000.0));
    return out;
}

int changesIn(std::span<const float> held) {
    int changes = 0;
    for (std::size_t i = 1; i < held.size(); ++i) changes += std::abs(held[i] - held[i - 1]) > 1e-5f;
    return changes;
}

TEST(Decimator, TakesSoManyValuesASecond) {
    const auto values = [](Settings settings) {
        settings.emplace_back("SampleRate", 0.5f);
        return changesIn(heldValues(SetModule("Decimator", settings).process(noise(48000))[0]));
    };
    EXPECT_NEAR(values({}), 5000, 3);
    EXPECT_NEAR(values({{"LfoWave", 0.5f}, {"LfoRate", 0}, {"LfoDepth", 0.75f}}), 8890, 4);
    EXPECT_NEAR(values({{"LfoWave", 0.5f}, {"LfoRate", 0}, {"LfoDepth", 0.25f}}), 2812, 3);
    EXPECT_GT(values({{"EnvDepth", 0.7f}}), 10000);
}

TEST(Decimator, ItsLfoFollowsTheSongBeforeTheFirstBarToo) {
    for (const double position : {0.0, -7.0, -1e9}) {
        SetModule decimator("Decimator",
                            {{"SampleRate", 0.5f}, {"LfoWave", 0.5f}, {"LfoSync", 1}, {"LfoDepth", 0.75f}});
        decimator.choose("LfoRate", "4");
        decimator.jumpTo(position);
        const std::vector<float> held = heldValues(decimator.process(noise(24000))[0]);
        EXPECT_NEAR(changesIn(std::span(held).first(12000)), 8890 / 4, 8) << position;
        EXPECT_NEAR(changesIn(std::span(held).last(12000)), 5000 / 4, 8) << position;
    }
}

TEST(Decimator, FallsApartFrom16BitsToOne) {
    const auto dirt = [](float bits) {
        return toneDb(SetModule("Decimator", {{"BitDepth", bits}}).answerTo(1000, 0.5f), 3000, 48000);
    };
    EXPECT_LT(dirt(1), -100);
    EXPECT_GT(dirt(0.4f), -60);
    std::set<long> levels;
    for (const float held : heldValues(SetModule("Decimator", {{"BitDepth", 0}}).process(sine(4800, 100))[0]))
        levels.insert(std::lround(held * 100));
    EXPECT_EQ(levels.size(), 2u);
}

TEST(Decimator, AntiAliasKeepsTheToneAndDropsItsMirrors) {
    const auto at = [](float antiAlias, double in, double out) {
        SetModule decimator("Decimator", {{"SampleRate", 0.5f}, {"AntiAlias", antiAlias}});
        return toneDb(decimator.answerTo(in, 0.5f), out, 48000);
    };
    EXPECT_NEAR(at(1, 500, 500), -6, 0.5);
    EXPECT_LT(at(1, 9300, 700), at(0, 9300, 700) - 25);
    EXPECT_LT(at(1, 500, 14500), at(0, 500, 14500) - 10);
}

}  // namespace
