#include "engine/dsp/sines.h"

#include <gtest/gtest.h>

#include <numbers>

TEST(Sines, StayCloseToTheSinesTheyName) {
    for (float x = -1; x <= 1; x += 1.0f / 64) {
        const float sine = std::sin(std::numbers::pi_v<float> * x);
        EXPECT_NEAR(quinticSine(x), 0.3276f * sine, 0.005f) << x;
        EXPECT_NEAR(parabolicSine(x + 6), -sine, 0.057f) << x;
    }
}
