// The plug-in as hosts get it: a library that is loaded while the program runs.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <thread>

#include "host/Instance.h"
#include "tests/support/RealTimeGuard.h"

TEST(LoadedLibrary, AllocatesNothingInAThreadsFirstRenderCall) {
    const Module module(ZELK_PLUGIN);
    Instance instance(module, *module.variant("Zelk"), 44100);
    const std::uint8_t note[] = {0x90, 60, 100};
    instance.midi.addNow(note, sizeof note);
    std::array<float, 512> left{}, right{};
    std::thread([&] {
        float* const channels[] = {left.data(), right.data()};
        const RealTimeGuard guard;
        instance.render(channels, left.size());
    }).join();
    EXPECT_GT(std::ranges::max(left), 0);
}
