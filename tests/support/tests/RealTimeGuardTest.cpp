#include "tests/support/RealTimeGuard.h"

#include <gtest/gtest-spi.h>

#include <atomic>
#include <cmath>
#include <functional>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <thread>
#include <vector>

namespace {

std::string failureOf(const std::function<void()>& work) {
    testing::TestPartResultArray results;
    {
        testing::ScopedFakeTestPartResultReporter reporter(
            testing::ScopedFakeTestPartResultReporter::INTERCEPT_ONLY_CURRENT_THREAD, &results);
        RealTimeGuard guard;
        work();
    }
    return results.size() ? results.GetTestPartResult(0).message() : "";
}

}  // namespace

TEST(RealTimeGuard, NoticesAllocatingAndFreeing) {
    struct alignas(64) Wide {
        float lanes[16];
    };
    std::unique_ptr<int> number;
    std::unique_ptr<Wide> wide;
    std::vector<float> buffer;
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"first allocated", [&] { number = std::make_unique<int>(1); }},
        {"first allocated", [&] { wide = std::make_unique<Wide>(); }},
        {"first allocated", [&] { buffer.resize(1000); }},
        {"first freed", [&] { number.reset(); }},
    };
    for (const auto& [expected, work] : cases) {
        const std::string failure = failureOf(work);
        EXPECT_NE(failure.find(expected), std::string::npos) << failure;
        EXPECT_NE(failure.find("RealTimeGuardTest.cpp"), std::string::npos) << "doesn't say where:\n" << failure;
    }
}

TEST(RealTimeGuard, NoticesLocks) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizers watch the locks themselves";
#endif
    std::mutex mutex;
    std::shared_mutex shared;
    const std::function<void()> cases[] = {
        [&] { std::lock_guard lock(mutex); },
        [&] { std::shared_lock lock(shared); },
        [&] { std::unique_lock lock(shared); },
    };
    for (const auto& work : cases) {
        const std::string failure = failureOf(work);
        EXPECT_NE(failure.find("first locked"), std::string::npos) << failure;
        EXPECT_NE(failure.find("RealTimeGuardTest.cpp"), std::string::npos) << "doesn't say where:\n" << failure;
    }
}

TEST(RealTimeGuard, LetsRealTimeCodePass) {
    std::vector<float> buffer(512);
    std::mutex mutex;
    EXPECT_EQ(failureOf([&] {
                  for (float& x : buffer) x = std::sin(x + 1);
                  if (mutex.try_lock()) mutex.unlock();
              }),
              "");
}

TEST(RealTimeGuard, LeavesOtherThreadsAlone) {
    std::atomic<int> step = 0;
    std::vector<float> buffer;
    std::thread other([&] {
        while (step != 1) std::this_thread::yield();
        buffer.resize(1000);
        step = 2;
    });
    EXPECT_EQ(failureOf([&] {
                  step = 1;
                  while (step != 2) std::this_thread::yield();
              }),
              "");
    other.join();
}
