#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

namespace {

double correlation(const StereoSignal& signal) {
    const auto dot = [&](int a, int b) {
        return std::inner_product(signal[a].begin(), signal[a].end(), signal[b].begin(), 0.0);
    };
    return dot(0, 1) / std::sqrt(dot(0, 0) * dot(1, 1));
}

}  // namespace

TEST(StereoWidth, AdjustScalesTheSide) {
    const StereoSignal input = noise(2000);
    for (const float side : {0.0f, 1.0f, 2.0f}) {
        RunningModule width("StereoWidth");
        width.set("Width", side / 2);
        const StereoSignal output = width.process(input);
        for (int i = 0; i < 2000; ++i) {
            ASSERT_NEAR(output[0][i] + output[1][i], input[0][i] + input[1][i], 1e-5);
            ASSERT_NEAR(output[0][i] - output[1][i], side * (input[0][i] - input[1][i]), 1e-5);
        }
    }
}

TEST(StereoWidth, EachBandHasItsOwnWidth) {
    for (const auto& [band, hz] : {std::pair("Low", 40), {"Mid", 1000}, {"High", 16000}}) {
        RunningModule width("StereoWidth");
        width.set(band, 1);
        StereoSignal side = sine(24000, hz);
        for (float& sample : side[1]) sample = -sample;
        EXPECT_NEAR(toneDb(width.process(side)[0], hz, 48000), -0.8, 1) << band;
    }
}

TEST(StereoWidth, DelayHoldsBackTheRightSideOrMakesTheComb) {
    RunningModule width("StereoWidth", 44100);
    width.set("Delay", 1);
    StereoSignal output = width.process(impulse(400));
    EXPECT_NEAR(output[0][0], 1, 1e-5);
    EXPECT_NEAR(output[1][352], 1, 1e-5);

    width.choose("Mode", "Comb");
    width.reset();
    output = width.process(impulse(400));
    for (const float sample : {output[0][0], output[1][0], output[0][352], -output[1][352]})
        EXPECT_NEAR(sample, 0.4375, 1e-5);
}

TEST(StereoWidth, PhaseTakesTheSidesApartAndKeepsTheirLevel) {
    StereoSignal mono = noise(48000);
    mono[1] = mono[0];
    for (const auto& [value, expected] : {std::pair(0.5f, 0.46), {0.0f, 1.0}}) {
        RunningModule width("StereoWidth");
        width.choose("Mode", "Phase");
        EXPECT_EQ(width->getParameterInfo(3)->type->getUnitText(1), "Off");  // before any block
        width.set("Width", value);
        const StereoSignal output = width.process(mono);
        EXPECT_NEAR(correlation(output), expected, 0.02);
        for (const auto& side : output) EXPECT_NEAR(levelDb(side), levelDb(mono[0]), 0.05);
    }
}

TEST(StereoWidth, ModeChangesUnheard) {
    RunningModule width("StereoWidth");
    width.set("PanTrim", 0);
    width.process(sine(4800, 100));
    width.choose("Mode", "Phase");
    const std::vector<float> left = width.process(sine(24000, 100))[0];
    EXPECT_LT(largestStep(left), 0.015f);
    EXPECT_NEAR(peakOf(std::span(left).last(480)), 0.707f, 0.01f);
}
