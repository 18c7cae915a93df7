#include <gtest/gtest.h>

#include "engine/dsp/DelayRing.h"
#include "engine/dsp/noteValues.h"

namespace {

TEST(DelayRing, HoldsItsLongestDelayAndReadsBetweenFrames) {
    DelayRing ring;
    ring.resize(8);
    for (int i = 1; i <= 100; ++i) ring.push(static_cast<float>(i * i));
    EXPECT_EQ(ring[0], 100 * 100);
    EXPECT_EQ(ring[8], 92 * 92);
    EXPECT_FLOAT_EQ(ring.linear(1.25f), 0.75f * 99 * 99 + 0.25f * 98 * 98);
    for (const float delay : {0.0f, 2.25f, 2.75f})
        for (const float width : {0.0f, 0.5f, 1.0f})
            EXPECT_FLOAT_EQ(readRingInterpolated(ring, delay, width, 3),
                            ring.linear(3 + delay) + ring.linear(3 + delay + width));
}

TEST(DelayRing, AllPassesThatShareItKeepTheEnergy) {
    DelayRing ring;
    ring.resize(12);
    float energy = 0;
    for (int i = 0; i < 1000; ++i) {
        const float y = allPassStage(allPassStage(i == 0 ? 1.0f : 0.0f, 0.5f, ring, 0, 5), 0.6f, ring, 5, 12);
        ring.advance();
        if (i <= 5) {
            EXPECT_FLOAT_EQ(y, i == 0 ? 0.3f : i == 5 ? -0.6f * 0.75f : 0);
        }
        energy += y * y;
    }
    EXPECT_NEAR(energy, 1, 1e-5f);
}

TEST(SyncedLength, IsHalvedUntilItFitsAtAnyTempo) {
    kxStreamInfo stream;
    stream.setSampleRate(48000);
    EXPECT_EQ(syncedLength(stream, 8, 192000), 192000);
    stream.setTempo(40);
    EXPECT_EQ(syncedLength(stream, 8, 192000), 144000);
    stream.setTempo(1e-300);
    EXPECT_LE(syncedLength(stream, 8, 192000), 192000);
    stream.setTempo(10000);
    EXPECT_EQ(syncedLength(stream, 0.001, 192000), 2);
}

}  // namespace
