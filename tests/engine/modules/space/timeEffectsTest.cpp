// The sound of chorus, phaser and delay, by numbers that follow from their settings.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/core/registry.h"
#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

namespace {

TEST(Chorus, RepeatsBothInputsAfterItsDelay) {
    RunningModule chorus("Chorus");
    chorus.set("Depth", 0);
    chorus.set("PreDelay", 0.5f);  // 6 ms
    chorus.set("Mix", 1);
    chorus->prepare(nullptr);
    chorus.process(noise(96000, 0));
    const StereoSignal out = chorus.process(impulse(1000));
    // A quarter of both inputs; read twice, half a sample apart; the output filter overshoots by 1.46.
    EXPECT_NEAR(out[0][288], 0, 1e-5f);
    EXPECT_NEAR(out[0][289], 2 * 0.25f * 1.5f * 1.46f, 1e-5f);
    EXPECT_EQ(out[0][289], out[1][289]);

    chorus.set("Feedback", 1);
    chorus.set("Mix", 0);
    chorus.process(noise(96000, 0));
    const StereoSignal in = noise(4800), dry = chorus.process(in);
    for (std::size_t i = 0; i < in[0].size(); i += 97) EXPECT_NEAR(dry[0][i], in[0][i], 1e-6f);
}

TEST(Chorus, TellsTheLightWhereItsLfoStands) {
    RunningModule chorus("Chorus");
    chorus.set("LfoPhase", 0.5f);
    const auto light = [&] {
        int length = 0;
        const void* data = chorus->getData(fourCharCode("lfo "), length);
        EXPECT_EQ(length, 4);
        return *static_cast<const float*>(data);
    };
    chorus.process(noise(12000));  // a quarter of a second at 1 Hz
    EXPECT_EQ(light(), 0);
    chorus.process(noise(24000));
    EXPECT_EQ(light(), 1);
}

double gainAt(RunningModule& module, double hz) {
    StereoSignal tone{std::vector<float>(48000), std::vector<float>(48000)};
    for (int i = 0; i < 48000; ++i)
        tone[0][i] = tone[1][i] = static_cast<float>(0.5 * std::sin(2 * std::numbers::pi * hz * i / 48000));
    const StereoSignal out = module.process(tone);
    const std::span<const float> settled = std::span(out[0]).subspan(24000);
    return toneDb(settled, hz, 48000) - toneDb(std::span<const float>(tone[0]).subspan(24000), hz, 48000);
}

TEST(VintagePhaser, CancelsWhereItsChainTurnsThePhase) {
    RunningModule phaser("VintagePhaser");
    phaser.set("Depth", 0);
    phaser.set("Model", 0.34f);
    phaser.process(noise(48000, 0));
    // Four all-passes with their corner near 478 Hz turn the phase by half a cycle each at 90 degrees.
    constexpr double pi = std::numbers::pi, corner = 2 * pi * 478.6 / 48000;
    const auto frequency = [](double degrees) {
        return std::atan(std::tan(degrees * pi / 360) * corner / (2 - corner)) * 48000 / pi;
    };
    EXPECT_LT(gainAt(phaser, frequency(45)), -40);
    EXPECT_LT(gainAt(phaser, frequency(135)), -40);
    EXPECT_NEAR(gainAt(phaser, frequency(90)), 20 * std::log10(1.5), 0.01);

    phaser.set("Mix", 0);
    phaser.process(noise(96000, 0));
    EXPECT_NEAR(gainAt(phaser, frequency(45)), 0, 0.01);
}

TEST(VintagePhaser, ShowsItsOffsetAsItIsMeantInEachInstance) {
    RunningModule byRate("VintagePhaser"), byPhase("VintagePhaser");
    byRate.set("OffsetType", 1);
    EXPECT_EQ(byRate->getParameterInfo(3)->type->getUnitText(0.5f), "%");
    EXPECT_EQ(byPhase->getParameterInfo(3)->type->getUnitText(0.5f), "deg");
}

// Where the wet output leaves silence: frames after the impulse, and the value.
std::vector<std::pair<int, float>> echoes(const std::vector<float>& signal) {
    std::vector<std::pair<int, float>> found;
    for (int i = 1; i < static_cast<int>(signal.size()); ++i)
        if (std::abs(signal[i]) > 0.05f) found.emplace_back(i, signal[i]);
    return found;
}

TEST(OstralDelay, PlaysEchoesOnTimeAndFromTheRightSide) {
    constexpr int spacing = 18000;  // three quarters of a beat
    const struct {
        const char* what;
        float pingPong, sync, time;
        int right, left;
    } cases[] = {
        {"synced, in turns", 1, 1, 0.44f, spacing, 2 * spacing},
        {"synced", 0, 1, 0.44f, spacing - 1, spacing},
        {"free, in turns", 1, 0, 0.25f, 6022, 12045},  // 250.9375 ms
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        RunningModule delay("OstralDelay");
        delay.set("Mode", c.pingPong);
        delay.set("Sync", c.sync);
        delay.set("Time", c.time);
        delay.set("HighCut", 1);
        delay.set("LowCut", 0);
        delay.set("Feedback", 1);
        delay.set("Mix", 1);
        delay.process(noise(96000, 0));
        const StereoSignal out = delay.process(impulse(5 * spacing));
        const auto left = echoes(out[0]), right = echoes(out[1]);
        ASSERT_GE(left.size(), 2u);
        ASSERT_GE(right.size(), 2u);
        EXPECT_EQ(left[0].first, c.left);
        EXPECT_EQ(right[0].first, c.right);
        EXPECT_NEAR(left[0].second, 1, 0.01);
        EXPECT_NEAR(right[0].second, 1, 0.01);
        // Repeats come at the period of the line, 0.98 times as loud.
        EXPECT_NEAR(right[1].second / right[0].second, 0.98, 0.01);
        EXPECT_EQ(right[1].first - right[0].first, c.pingPong > 0 ? c.left : spacing);
    }
}

TEST(OstralDelay, HalvesNoteLengthsThatExceedTheLine) {
    RunningModule delay("OstralDelay");
    delay.stream.setTempo(40);
    delay.set("Time", 1);  // 8/4: 1152000 frames, a quarter of which fit
    delay.set("Mix", 1);
    delay.set("HighCut", 1);
    delay.process(noise(96000, 0));
    const auto right = echoes(delay.process(impulse(400000))[1]);
    ASSERT_FALSE(right.empty());
    EXPECT_EQ(right[0].first, 288000);
}

TEST(OstralDelay, KeepsItsRepeatsAliveNearHalfTheSampleRate) {
    RunningModule delay("OstralDelay", 22050);
    delay.set("HighCut", 0.97f);
    delay.set("Mix", 1);
    const StereoSignal out = delay.process(noise(22050));
    for (const float sample : out[0]) ASSERT_LT(std::abs(sample), 10);
}

TEST(OstralDelay, PreparesItselfWhenNobodyDid) {
    RunningModule delay("OstralDelay");
    delay.module.reset(Zov::N4::findModuleType("OstralDelay")->create(nullptr, &delay.stream));
    EXPECT_EQ(delay.process(noise(512)), noise(512)) << "at first it adds nothing";
}

TEST(OstralDelay, ForgetsItsLineWhenTold) {
    RunningModule delay("OstralDelay");
    delay.set("Mix", 1);
    delay.process(noise(48000));
    EXPECT_TRUE(delay->setData(8, nullptr, 0));
    EXPECT_LT(levelDb(delay.process(noise(4800, 0))[0]), -60);
    EXPECT_FALSE(delay->setData(9, nullptr, 0));
}

}  // namespace
