// Meant for the thread sanitizer; elsewhere a brief check that nothing crashes.
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "tests/engine/core/testEngine.h"

using namespace Zov::N4;

namespace {

#ifdef __SANITIZE_THREAD__
constexpr std::chrono::milliseconds duration{4000};
#else
constexpr std::chrono::milliseconds duration{300};
#endif

}  // namespace

TEST(PatchThreads, PartsParametersAndObserversChangeWhileItPlays) {
    TestEngine engine(
        "<N4Part Type='Thru' Children='1'/><N4Part Type='Tone' id='a'/><N4Part Type='Group' Children='2'/>"
        "<N4Part Type='Double' id='b'/><N4Part Type='Tone' id='c'/><N4Assign Source='7' Dest='b/Gain'/>"
        "<N4Assign Source='186' Dest='b/Gain'/><N4Assign Source='187' Dest='b/Gain'/>");
    const auto tone = parseXml("<N4Part Type='Tone'/>"), group = parseXml("<N4Part Type='Group'/>");
    std::atomic<bool> running{true};
    std::atomic<int> blocks{0};

    std::thread audio([&] {
        for (int round = 0; running; ++round) {
            engine.midi(round % 3 ? 0x90 : 0x80, 48 + round % 24, 100);
            engine.midi(0xB0, 7, round % 128);
            engine.midi(0xE0, 0, round % 128);
            const int lane = 186 + round % 2;
            engine.patch().driveAssignments(lane, round % 6 < 3);
            if (round % 6 < 3) engine.patch().applyAssignments(lane, 0.5f);
            if (round % 16 == 0) engine.instance->tempoChanged(0x20, 0);
            engine.render(64 + round % 64);
            ++blocks;
        }
    });
    std::thread hostParameters([&] {
        for (int round = 0; running; ++round) {
            N4Patch& patch = engine.patch();
            patch.setPartParameter(round % 8, 0, static_cast<float>(round % 100) / 100);
            patch.setPartParameter(round % 8, round % 2 ? kxDSP::muteIndex : kxDSP::soloIndex, round % 3 == 0);
            patch.setParameter(round % 50, static_cast<float>(round % 10) / 10);
            std::this_thread::yield();
        }
    });

    struct Listener : kxObserver {
        void notify(kxDSP*, int, int, float, const void*, int) override {}
    } listener;
    const auto end = std::chrono::steady_clock::now() + duration;
    for (int round = 0; std::chrono::steady_clock::now() < end; ++round) {
        N4Patch& patch = engine.patch();
        kxDSPProxy proxy(patch.part(round % patch.partCount()), &listener);
        proxy.attach();
        dynamic_cast<TestGroup&>(*patch.part(patch.partCount() - 3)).bypassing = round % 8 < 4;
        patch.insertPart(round % 3, round % 2 ? *tone : *group);
        engine.instance->pollObserver();
        patch.removePart(round % 3);
        if (round % 50 == 0) patch.write();
    }
    running = false;
    audio.join();
    hostParameters.join();
    EXPECT_GT(blocks, 10);
    engine.render();
    engine.instance->pollObserver();
    EXPECT_EQ(engine.patch().partCount(), 5);
}
