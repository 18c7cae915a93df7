#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "engine/dsp/Lanes.h"
#include "engine/dsp/StateVariable.h"
#include "engine/dsp/TunedFilterPair.h"
#include "engine/dsp/onePole.h"

namespace {

float sine(double frequency, int frame) {
    return static_cast<float>(std::sin(2 * std::numbers::pi * frequency * frame));
}

TEST(OnePole, StaysStableBeyondHalfTheSampleRate) {
    EXPECT_LT(onePoleCoefficient(0.5f), 0.93f);
    EXPECT_EQ(onePoleCoefficient(22000 / 22050.0f), onePoleCoefficient(0.5f));
    EXPECT_LT(onePoleCoefficient(0.49f), onePoleCoefficient(0.5f));
}

TEST(StateVariable, TheBandPeaksAtItsFrequency) {
    for (const float frequency : {0.001f, 0.02f, 0.2f, 0.4f})
        for (const float damping : {0.1f, 0.5f, 1.0f}) {
            StateVariable<Lanes> filter;
            const float coefficient = stateVariableCoefficient(frequency, damping);
            Lanes power = {}, last = {};
            for (int i = 0; i < 200000; ++i) {
                const Lanes x = {sine(frequency * 0.9, i), sine(frequency, i), sine(frequency * 1.1, i)};
                filter.process(x + last, coefficient, damping);
                last = x;
                if (i >= 50000) power += filter.band * filter.band;
            }
            EXPECT_GT(power[1], std::max(power[0], power[2])) << frequency << " " << damping;
            EXPECT_NEAR(std::sqrt(power[1] / 75000) * damping, 2, 0.005) << frequency << " " << damping;
        }
}

TEST(StateVariable, DiesAwayWhateverItIsTunedTo) {
    for (const float frequency : {0.45f, 0.5f, 0.9f}) {
        StateVariable<> filter{.band = 1.0f};
        for (int i = 0; i < 20000; ++i) filter.process(1e-20f, stateVariableCoefficient(frequency, 0.5f), 0.5f);
        EXPECT_LT(std::abs(filter.band), 0.01f) << frequency;
    }
}

TEST(TunedFilterPair, TravelsWithoutBurstingAndArrives) {
    constexpr int block = 64;
    TunedFilterPair pair, there;
    pair.setPosition(0.8f);
    there.setPosition(0.8f / 512);
    int blocksOnTheWay = 0;
    float peak = 0, difference = 0;
    for (int i = 0; i < 48000; ++i) {
        if (i >= 4800 && i % block == 0) blocksOnTheWay += pair.travelTo(0.8f / 512, block / 48000.0f);
        const float x = 0.5f * sine(1 / 6.0, i);
        difference = pair.process(x) - there.process(x);
        peak = std::max(peak, std::abs(pair.highBand()));
    }
    EXPECT_NEAR(blocksOnTheWay * block / 48000.0, 9 / 30.0, 0.005);
    EXPECT_LT(peak, 0.8f);
    EXPECT_NEAR(difference, 0, 1e-5);
    EXPECT_FALSE(pair.travelTo(0, 1)) << "the end of the range is a place to arrive at";
}

}  // namespace
