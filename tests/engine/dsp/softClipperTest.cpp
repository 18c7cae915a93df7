#include "engine/dsp/SoftClipper.h"

#include <gtest/gtest.h>

#include "engine/dsp/Noise.h"

TEST(SoftClipper, AveragesTheClippedLineInOneFloatAsInLanes) {
    SoftClipper<float> single(0.5f);
    SoftClipper<Lanes> four(0.5f);
    EXPECT_FLOAT_EQ(single.process(1), 0.375f);  // half of the way rises to the level, the other half lies on it
    four.process(lanes(1));
    Noise noise;
    for (int i = 0; i < 1000; ++i) {
        const float x = noise.bipolar();
        ASSERT_EQ(single.process(x), four.process(Lanes{0, -x, x, 2})[2]);
    }
}
