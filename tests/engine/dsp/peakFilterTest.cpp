#include "engine/dsp/PeakFilter.h"

#include <gtest/gtest.h>

#include <complex>

namespace {

double gainAt(PeakFilter filter, double cyclesPerFrame) {
    std::complex<double> sum;
    for (int i = 0; i < 8000; ++i)
        sum += std::polar(1.0, -2 * std::numbers::pi * cyclesPerFrame * i) * double{filter.process(i == 0)};
    return std::abs(sum);
}

TEST(PeakFilter, IsABellOfTheGivenHeightAndAFixedWidth) {
    for (const float gain : {0.25f, 1.0f, 4.0f}) {
        PeakFilter filter;
        filter.init(480, gain, 48000);
        EXPECT_NEAR(gainAt(filter, 0.01), gain, 0.002);
        EXPECT_NEAR(gainAt(filter, 0), 1, 0.002);
        EXPECT_NEAR(gainAt(filter, 0.5), 1, 0.002);
        EXPECT_NEAR(gainAt(filter, 0.018042), std::sqrt(gain), 0.01);  // the upper edge of Q 0.8
    }
}

TEST(PeakFilter, StaysStableAboveHalfTheRate) {
    PeakFilter filter;
    filter.init(20000, 4, 22050);
    EXPECT_NEAR(gainAt(filter, 0.49), 4, 0.01);
}

}  // namespace
