#include "engine/patterns/requests.h"

#include <gtest/gtest.h>

#include <thread>

using namespace Zov::N4;

TEST(Requests, AreTakenOnceAndLeaveTheOthers) {
    PendingBits bits;
    bits.raise(1 | 4);
    EXPECT_EQ(bits.take(2 | 4), 4u);
    EXPECT_EQ(bits.take(), 1u);
    EXPECT_EQ(bits.take(), 0u);

    PendingValue value;
    value.set(3);
    value.set(-1);
    EXPECT_EQ(value.take(), -1);
    EXPECT_FALSE(value.take());
}

TEST(Requests, CarryWhatWasWrittenBeforeAcrossThreads) {
    PendingBits bits;
    int written = 0;
    std::jthread other([&] {
        written = 7;
        bits.raise(1);
    });
    while (!bits.take(1)) std::this_thread::yield();
    EXPECT_EQ(written, 7);
}
