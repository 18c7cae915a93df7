#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "engine/content/Sample.h"
#include "tests/support/signals.h"

using namespace Zov::N4;

namespace {

constexpr double pi = std::numbers::pi;

std::unique_ptr<Sample> makeTones(float rate, std::initializer_list<double> hz, int frames) {
    auto data = Sample::allocate(Sample::Float32, 2, frames);
    auto* out = static_cast<float*>(data.get());
    for (int i = 0; i < frames; ++i) {
        double sum = 0;
        for (const double tone : hz) sum += std::sin(2 * pi * tone / rate * i);
        *out++ = static_cast<float>(sum);
        *out++ = 1;
    }
    return std::make_unique<Sample>("tones", std::move(data), Sample::Float32, 2, frames, rate);
}

std::vector<float> channelOf(const Sample& sample, int channel) {
    std::vector<float> values;
    for (int i = sample.frames / 10; i < sample.frames * 9 / 10; ++i)
        values.push_back(sample.floats()[2 * i + channel]);
    return values;
}

}  // namespace

TEST(Resample, KeepsTonesAndBringsNoOthers) {
    auto high = makeTones(96000, {1000, 18000, 30000}, 96000);
    high->setLoop(48000, 96000);
    const auto down = resample(*high, 44100);
    EXPECT_EQ(down->frames, 44100);
    EXPECT_EQ(down->loopEnd, 44100);
    EXPECT_EQ(down->loopLength, 22050);
    const auto left = channelOf(*down, 0);
    EXPECT_NEAR(toneDb(left, 1000, 44100), 0, 0.02);
    EXPECT_NEAR(toneDb(left, 18000, 44100), 0, 0.1);
    EXPECT_LT(toneDb(left, 44100 - 30000, 44100), -80) << "30 kHz mirrored";
    for (const float value : channelOf(*down, 1)) ASSERT_NEAR(value, 1, 1e-3);

    const auto up = resample(*makeTones(22050, {5000}, 22050), 44100);
    EXPECT_NEAR(toneDb(channelOf(*up, 0), 5000, 44100), 0, 0.02);
    EXPECT_LT(toneDb(channelOf(*up, 0), 22050 - 5000, 44100), -80);
}
