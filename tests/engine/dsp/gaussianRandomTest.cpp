#include "engine/dsp/gaussianRandom.h"

#include <gtest/gtest.h>

TEST(GaussianRandom, StaysInRangeAndPrefersWhatIsNear) {
    Noise noise;
    double sum = 0;
    for (int i = 0; i < 100000; ++i) {
        const double value = gaussianRandom(noise);
        ASSERT_TRUE(value >= 0 && value <= 1);
        sum += value;
    }
    EXPECT_NEAR(sum / 100000, 0.41, 0.02);
}
