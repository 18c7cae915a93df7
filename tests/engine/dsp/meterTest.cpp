#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "engine/dsp/Meter.h"

using namespace Zov::N4;

TEST(Meter, HoldsTheExtremeAndFallsByWhatAReadLeaves) {
    Meter peak, gain(1);
    for (const float value : {0.25f, 0.75f, NAN, 0.5f}) {
        peak.raiseTo(value);
        gain.lowerTo(value);
    }
    EXPECT_EQ(peak.take(0.5f), 0.75f);
    EXPECT_EQ(peak.take(), 0.375f);
    EXPECT_EQ(peak.take(), 0);
    EXPECT_EQ(gain.take(0.9f), 0.25f);
    EXPECT_FLOAT_EQ(gain.take(), 0.325f);
    EXPECT_EQ(gain.take(), 1);
}

TEST(Meter, FindsThePeakAnywhereInABlock) {
    for (int place = 0; place < 19; ++place) {
        std::vector<float> block(19, 0.1f);
        block[place] = -0.5f;
        EXPECT_EQ(peakOf(block.data(), 19), 0.5f) << place;
    }
    EXPECT_FLOAT_EQ(outputMeterPosition(5), 1);
    EXPECT_FLOAT_EQ(outputMeterPosition(0.5f), 0.8f);
    EXPECT_EQ(outputMeterPosition(0), 0);
}

TEST(Meter, ThreadsLoseNoPeak) {
    Meter meter;
    std::atomic<float> seen = 0;
    std::jthread display([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) seen = std::max(seen.load(), meter.take());
    });
    for (float peak = 1; peak <= 50; ++peak) {
        meter.raiseTo(peak);
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (seen < peak && std::chrono::steady_clock::now() < limit) std::this_thread::yield();
        ASSERT_EQ(seen, peak);
    }
}
