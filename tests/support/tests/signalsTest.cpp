#include "tests/support/signals.h"

#include <cmath>
#include <numbers>
#include <random>

namespace {

constexpr double rate = 48000;

std::vector<float> tone(double hz, double amplitude, double phase = 0) {
    std::vector<float> signal(24000);
    for (size_t i = 0; i < signal.size(); ++i)
        signal[i] = static_cast<float>(amplitude * std::sin(2 * std::numbers::pi * hz * i / rate + phase));
    return signal;
}

std::vector<float> noise(unsigned seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> values(-1, 1);
    std::vector<float> signal(96000);
    for (float& x : signal) x = values(random);
    return signal;
}

}  // namespace

TEST(Signals, MeasureLevels) {
    EXPECT_NEAR(levelDb(tone(1000, 1)), -3.01, 0.01);
    EXPECT_NEAR(toneDb(tone(1000, 0.1), 1000, rate), -20, 0.01);
    EXPECT_LT(toneDb(tone(1000, 1), 1100, rate), -100);
    EXPECT_EQ(levelDb(std::vector<float>(100)), -200);
    for (const Band& band : bands(tone(1000, 1), rate)) {
        if (std::abs(band.hz - 1000) < 50)
            EXPECT_NEAR(band.db, -3.01, 0.2);
        else
            EXPECT_LT(band.db, -50) << band.hz;
    }
}

TEST(Signals, SoundAlikeHearsLevelAndSpectrumButNoPhase) {
    EXPECT_TRUE(soundAlike(tone(1000, 0.5), tone(1000, 0.5, 2), rate));
    EXPECT_TRUE(soundAlike(noise(1), noise(2), rate, 3));
    EXPECT_TRUE(soundAlike(std::vector<float>(1000), std::vector<float>(1000), rate));
    EXPECT_FALSE(soundAlike(tone(1000, 0.5), tone(1000, 0.6), rate));
    EXPECT_FALSE(soundAlike(tone(1000, 0.5), tone(1500, 0.5), rate));
    EXPECT_FALSE(soundAlike(tone(1000, 0.5), std::vector<float>(24000, NAN), rate));

    auto withOvertone = tone(1000, 0.5);
    const auto overtone = tone(8000, 0.005);
    for (size_t i = 0; i < overtone.size(); ++i) withOvertone[i] += overtone[i];
    EXPECT_FALSE(soundAlike(tone(1000, 0.5), withOvertone, rate));
}
