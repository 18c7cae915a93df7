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

TEST(PeakFilter, DoesNotBangWhenItsFrequencyJumps) {
    for (const auto& [from, to] : {std::pair(100.0f, 10000.0f), std::pair(10000.0f, 100.0f)})
        for (const float hz : {60.0f, 1000.0f}) {
            PeakFilter filter;
            filter.init(from, 4, 48000);
            float loudest = 0;
            for (int i = 0; i < 9600; ++i) {
                if (i == 4800) filter.init(to, 4, 48000);
                const float input = 0.5f * std::sin(2 * std::numbers::pi_v<float> * hz * static_cast<float>(i) / 48000);
                const float output = filter.process(input);
                if (i >= 4800) loudest = std::max(loudest, std::abs(output));
            }
            EXPECT_LT(loudest, 1.5f) << hz << " Hz, from " << from << " to " << to;
        }
}

TEST(PeakFilter, StaysStableAboveHalfTheRate) {
    PeakFilter filter;
    filter.init(20000, 4, 22050);
    EXPECT_NEAR(gainAt(filter, 0.49), 4, 0.01);
}

}  // namespace
