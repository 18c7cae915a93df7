#include "framework/realtime.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <thread>

#include "framework/log.h"
#include "platform/os/system.h"
#include "tests/support/RealTimeGuard.h"

namespace {

TEST(RealTimeThreads, APublishedObjectLivesAsLongAsItsReader) {
    struct Pair {
        explicit Pair(int n) : a(n), b(n) {}
        ~Pair() { a = -1; }
        int a, b;
    };
    RtPublished<Pair> published(std::make_unique<Pair>(0));
    std::atomic<bool> stop{false};
    std::atomic<int> torn{0};
    std::thread reader([&] {
        while (!stop) {
            RtPublished<Pair>::Reader pair(published);
            if (pair->a != pair->b) ++torn;
        }
    });
    for (int i = 1; i < 20000; ++i) published.publish(std::make_unique<Pair>(i));
    stop = true;
    reader.join();
    EXPECT_EQ(torn, 0);
}

TEST(RealTimeThreads, ARingKeepsTheOrderAndRefusesWhenFull) {
    SpscRing<int, 8> ring;
    int taken = 0;
    EXPECT_FALSE(ring.pop(taken));
    for (int i = 0; i < 7; ++i) EXPECT_TRUE(ring.push(i));
    EXPECT_FALSE(ring.push(7));
    std::thread writer([&] {
        for (int i = 7; i < 5000;)
            if (ring.push(i)) ++i;
    });
    int wrong = 0;
    for (int expected = 0; expected < 5000;)
        if (ring.pop(taken)) wrong += taken != expected++;
    writer.join();
    EXPECT_EQ(wrong, 0);
}

std::string printed;

TEST(RenderScope, FlushesDenormalsAndHoldsDebugLinesBack) {
    volatile float tiny = std::numeric_limits<float>::min();
    const auto outer = std::exchange(Os::debugOut, [](const char* text) { printed += text; });
    {
        RenderScope rendering;
        RealTimeGuard guard;
        debugPrint(DebugMask::Always, "%d voices", 3);
        debugPrint(DebugMask::Content, "unheard");
        if (tiny / 4 != 0) debugPrint(DebugMask::Always, "denormal");
    }
    EXPECT_NE(tiny / 4, 0);
    EXPECT_EQ(printed, "");
    flushDebugPrints();
    setDebugLevel(DebugMask::Content);
    debugPrint(DebugMask::Content, "%s", "loaded");
    setDebugLevel(0);
    Os::debugOut = outer;
    EXPECT_EQ(printed, "[N4] 3 voices\n[N4] loaded\n");
}

TEST(Random, CoversItsRangeEvenly) {
    int low = 32767, high = 0;
    double sum = 0;
    for (int i = 0; i < 100000; ++i) {
        const int r = engineRand();
        low = std::min(low, r);
        high = std::max(high, r);
        sum += r;
    }
    EXPECT_LT(low, 10);
    EXPECT_GT(high, 32757);
    EXPECT_LE(high, 32767);
    EXPECT_NEAR(sum / 100000, 16383.5, 150);
}

}  // namespace
