#include "engine/dsp/BandLimitedSteps.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/signals.h"

TEST(BandLimitedSteps, EveryFractionGivesTheSameAreaAtItsOwnTime) {
    const std::pair<float, float> cases[] = {{0, 0}, {0.3f, 0.3f}, {1, 1}, {675, 1}, {-3, 0}, {NAN, 0}, {INFINITY, 1}};
    BandLimitedSteps steps;
    for (const auto& [fraction, counts] : cases) {
        steps.add(fraction, 2);
        float area = 0, moment = 0;
        for (int i = 0; i < 16; ++i) {
            const float value = steps.next();
            area += value;
            moment += value * static_cast<float>(i);
        }
        EXPECT_NEAR(area, 2 * 0.975f, 1e-5f) << fraction;
        EXPECT_NEAR(moment / area, 8 - counts, 0.02f) << fraction;
        for (int i = 0; i < 19; ++i) EXPECT_EQ(steps.next(), 0);  // and the next case starts at another position
    }
}

TEST(BandLimitedSteps, KeepAliasesOutOfASaw) {
    BandLimitedSteps steps;
    std::vector<float> saw(24000);
    const double increment = 3100.0 / 48000;
    double phase = 0, level = 0;
    for (float& value : saw) {
        if ((phase += increment) >= 1) steps.add(static_cast<float>(--phase / increment), 1);
        value = static_cast<float>(level += steps.next() - 0.975 * increment);
    }
    const double fundamental = toneDb(saw, 3100, 48000);
    EXPECT_NEAR(toneDb(saw, 4 * 3100, 48000) - fundamental, -11.1, 0.3);
    for (int harmonic = 10; harmonic <= 15; ++harmonic)  // 20 to 24 dB below without the steps
        EXPECT_LT(toneDb(saw, 48000 - harmonic * 3100, 48000) - fundamental, -65) << harmonic;
}
