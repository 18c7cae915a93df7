#include "engine/dsp/MutedSwitch.h"

#include <gtest/gtest.h>

namespace {

TEST(MutedSwitch, SwitchesOnceAtTheSilentPointAndReturnsAfterTheHold) {
    MutedSwitch change;
    change.request(400);
    EXPECT_FALSE(change.isDue(0.5f, 100));
    change.request();
    EXPECT_TRUE(change.isDue(0.005f, 100));
    EXPECT_FALSE(change.isDue(0, 100));
    EXPECT_TRUE(change.isMuting());
    EXPECT_FALSE(change.isDue(0, 100));
    EXPECT_FALSE(change.isMuting());

    change.request(10);
    EXPECT_FALSE(change.isDue(0.5f, 100));
    EXPECT_TRUE(change.isMuting()) << "the hold is over, but the change is still to come";
}

TEST(MutedSwitch, TakesEverythingAtOnceAtRest) {
    MutedSwitch change;
    change.request(48000);
    EXPECT_TRUE(change.settle());
    EXPECT_FALSE(change.isMuting());
    EXPECT_FALSE(change.settle());
}

TEST(MutedSwitch, ASlowKnobArrives) {
    WatchedValue size;
    size.settle(0.5f);
    EXPECT_FALSE(size.moved(0.5006f));
    EXPECT_TRUE(size.moved(0.5012f));
    EXPECT_FALSE(size.moved(0.5012f));
}

}  // namespace
