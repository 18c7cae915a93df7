#include "engine/dsp/EQBand.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "engine/dsp/Noise.h"

namespace {

constexpr float rate = 48000;

std::vector<float> sine(double hertz, int frames) {
    std::vector<float> signal(frames);
    for (int i = 0; i < frames; ++i) signal[i] = static_cast<float>(std::sin(2 * std::numbers::pi * hertz / rate * i));
    return signal;
}

void run(EQBand& band, std::vector<float>& signal, int from, int to) {
    float* const channel = signal.data();
    for (int i = from; i < to; i += 64) band.process(&channel, 1, std::min(64, to - i), i);
}

TEST(EQBand, EachTypeHasItsGainsAndShowsThem) {
    const struct {
        EQBand::Type type;
        float width, gain, below, at, above;  // dB at 20 Hz, 500 Hz, 4 kHz
    } cases[] = {
        {EQBand::LowPass1, 1, 0, 0, -3.0f, -18.3f},
        {EQBand::HighPass1, 1, 0, -28.0f, -3.0f, -0.1f},
        {EQBand::LowPass2, 0.5f, 0, 0, 6.0f, -36.4f},
        {EQBand::HighPass2, 1.414f, 0, -55.9f, -3.0f, 0},
        {EQBand::Bell, 0.1f, 18, 0, 18, 0},
        {EQBand::Bell, 0.1f, -18, 0, -18, 0},
        {EQBand::LowShelf, 1.414f, 12, 12, 6, 0},
        {EQBand::HighShelf, 1.414f, -12, 0, -6, -12},
        {EQBand::Flat, 1, 12, 0, 0, 0},
    };
    for (const auto& c : cases)
        for (const auto& [hertz, expected] : {std::pair(20, c.below), {500, c.at}, {4000, c.above}}) {
            EQBand band;
            band.init(rate);
            band.design(1000 / rate, c.width, c.gain, c.type);
            band.settle();
            std::vector<float> signal = sine(hertz, 24000);
            run(band, signal, 0, 24000);
            double power = 0;
            for (int i = 19200; i < 24000; ++i) power += signal[i] * signal[i] / 2400;
            EXPECT_NEAR(10 * std::log10(power), expected, 0.1) << c.type << " at " << hertz;
            EXPECT_NEAR(20 * std::log10(band.magnitude(2 * hertz / rate)), expected, 0.35) << c.type << " at " << hertz;
        }
}

TEST(EQBand, SeveralBandsAndChannelsSoundAsEachAlone) {
    constexpr int frames = 4096;
    std::array<EQBand, 7> together;
    std::array<std::array<EQBand, 7>, 5> alone;
    std::array<std::vector<float>, 5> signals;
    Noise noise;
    for (auto& signal : signals)
        for (int i = 0; i < frames; ++i) signal.push_back(noise.bipolar());
    auto expected = signals;
    float* const channels[] = {&signals[0][0], &signals[1][0], &signals[2][0], &signals[3][0], &signals[4][0]};
    const auto design = [](std::array<EQBand, 7>& bands, int frame) {
        for (int i = 0; i < 7; ++i) {
            bands[i].design(0.1f * (i + 1), 1, 6, EQBand::Type(i), i != 2 || frame > 1000);
            if (frame == 0) bands[i].settle();
        }
    };
    for (int frame = 0; frame < frames; frame += 64) {
        design(together, frame);
        EQBand::process(together, channels, 5, 64, frame);
        for (int channel = 0; channel < 5; ++channel) {
            design(alone[channel], frame);
            for (EQBand& band : alone[channel]) run(band, expected[channel], frame, frame + 64);
        }
    }
    for (int channel = 0; channel < 5; ++channel)
        for (int i = 0; i < frames; ++i) ASSERT_NEAR(signals[channel][i], expected[channel][i], 1e-5) << channel;
}

TEST(EQBand, SwitchedOffItGlidesFor20MsAndThenLeavesTheSignalAlone) {
    EQBand band;
    band.init(rate);
    band.design(2000 / rate, 1, 12, EQBand::Bell);
    band.settle();
    const std::vector<float> input = sine(1000, 4800);
    std::vector<float> signal = input;
    run(band, signal, 0, 1920);
    band.design(2000 / rate, 1, 12, EQBand::Bell, false);
    run(band, signal, 1920, 2880);
    EXPECT_TRUE(band.isMoving());
    run(band, signal, 2880, 4800);
    EXPECT_FALSE(band.isMoving());
    for (int i = 1000; i < 4800; ++i) ASSERT_LT(std::abs(signal[i] - signal[i - 1]), 0.53f) << i;
    EXPECT_TRUE(std::equal(signal.begin() + 3100, signal.end(), input.begin() + 3100));
}

TEST(EQGain, GlidesToItsGain) {
    EQGain gain;
    gain.init(rate);
    gain.setGain(-20);
    std::vector<float> out(1280, 1);
    float* const channel = out.data();
    for (int i = 0; i < 1280; i += 64) gain.process(&channel, 1, 64, i);
    EXPECT_EQ(out[0], 1);
    EXPECT_TRUE(std::is_sorted(out.rbegin(), out.rend()));
    EXPECT_GT(out[64 + 900], 0.11f);
    EXPECT_FLOAT_EQ(out[64 + 970], 0.1f);
    EXPECT_FALSE(gain.isMoving());
}

}  // namespace
