// The sound of chorus and phaser, by numbers that follow from their settings.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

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

TEST(VintagePhaser, ChangesItsModelWithoutATick) {
    RunningModule phaser("VintagePhaser");
    phaser.process(sine(48000, 110));
    phaser.set("Model", 1);
    EXPECT_LT(largestStep(phaser.process(sine(48000, 110))[0]), 0.02f);
}

TEST(VintagePhaser, ShowsItsOffsetAsItIsMeantInEachInstance) {
    RunningModule byRate("VintagePhaser"), byPhase("VintagePhaser");
    byRate.set("OffsetType", 1);
    EXPECT_EQ(byRate->getParameterInfo(3)->type->getUnitText(0.5f), "%");
    EXPECT_EQ(byPhase->getParameterInfo(3)->type->getUnitText(0.5f), "deg");
}

TEST(VintagePhaser, KeepsItsCornerBelowHalfTheSampleRate) {
    RunningModule phaser("VintagePhaser", 22050);
    phaser.set("Model", 0);
    phaser.set("Depth", 1);
    const StereoSignal out = phaser.process(noise(44100));
    for (const float sample : out[0]) ASSERT_LT(std::abs(sample), 10);
}

}  // namespace
