#include "engine/dsp/songPhase.h"

#include <gtest/gtest.h>

#include <limits>

#include "engine/dsp/SongLfo.h"

namespace {

TEST(SongPhase, CountsFromBarOneAndEvenlyBeforeIt) {
    kxStreamInfo stream;
    stream.setSampleRate(48000);
    stream.setPositionOffset(3);
    const struct {
        double position;
        int frame, number, ofFour;
        double passed;
    } cases[] = {{3, 0, 0, 0, 0}, {5.625, 0, 5, 1, 0.25}, {2.875, 0, -1, 3, 0.75}, {-2, 3000, -10, 2, 0.25}};
    for (const auto& c : cases) {
        stream.setPosition(c.position);
        const SongStep step = songStep(stream, 0.5, c.frame);
        EXPECT_EQ(step.number, c.number);
        EXPECT_EQ(step.inCycle(4), c.ofFour);
        EXPECT_NEAR(step.passed, c.passed, 1e-9);
        EXPECT_NEAR(songPhase(stream, 2, c.frame), c.passed, 1e-6);
    }
}

TEST(SongPhase, StaysBelowOneAtAnyPosition) {
    kxStreamInfo stream;
    using Limits = std::numeric_limits<double>;
    for (const double position : {-1e-20, -1e-9, -1e300, 1e19, Limits::infinity(), Limits::quiet_NaN()}) {
        stream.setPosition(position);
        EXPECT_GE(songPhase(stream, 1), 0) << position;
        EXPECT_LT(songPhase(stream, 1), 1) << position;
        EXPECT_LT(songStep(stream, 1).passed, 1) << position;
    }
}

TEST(SongLfo, FindsTheSongAfterEveryJumpOnTheShorterWay) {
    kxStreamInfo stream;
    SongLfo lfo;
    const double rate = 0.125, shift = 0.25;
    for (const double position : {-20.0, 3.1, 1.0, -0.7, 1000.3, 997.0}) {
        stream.setPosition(position);
        double way = 0;
        for (int block = 0; block < 300; ++block, stream.advance(441)) {
            lfo.follow(stream, rate, shift);
            const float before = lfo.phase();
            ASSERT_LE(std::abs(lfo.advance(441)), 1);
            way += std::remainder(lfo.phase() - before, 2);
        }
        EXPECT_LE(std::abs(way - 2 * rate * 6), 1) << position;
        SongLfo met;
        met.meet(stream, rate, shift);
        EXPECT_NEAR(std::remainder(met.phase() - 2 * (stream.position() * rate + shift), 2), 0, 1e-6);
        EXPECT_NEAR(std::remainder(lfo.phase() - met.phase(), 2), 0, 1e-4) << position;
    }
}

}  // namespace
