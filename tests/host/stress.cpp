#include "tests/host/stress.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <random>
#include <thread>

#include "host/View.h"
#include "tests/support/RealTimeGuard.h"

namespace {

using Random = std::minstd_rand;

void moveParameters(Instance& instance, Random& random, int count) {
    const auto& parameters = instance.parameters().parameters();
    for (int i = 0; i < count; ++i) {
        aax::Parameter& parameter = *parameters[random() % parameters.size()];
        if (parameter.automatable && parameter.id != "MasterBypassID")
            parameter.SetNormalizedValue(random() % 1001 / 1000.0);
    }
}

void playNotes(Instance& instance, Random& random) {
    for (std::uint32_t i = random() % 4; i > 0; --i) {
        const std::uint8_t kinds[] = {0x80, 0x90, 0x90, 0xB0, 0xE0};
        const std::uint8_t bytes[] = {kinds[random() % 5], static_cast<std::uint8_t>(random() % 120),
                                      static_cast<std::uint8_t>(random() % 128)};
        instance.midi.addNow(bytes, 3);
    }
}

void renderUntil(std::stop_token stop, Instance& instance, std::uint32_t seed) {
    constexpr int longest = 4096;
    Random random(seed);
    std::vector<std::vector<float>> channels(instance.channelCount(), std::vector<float>(longest));
    std::vector<float*> pointers;
    for (auto& channel : channels) pointers.push_back(channel.data());
    int wrong = 0;
    while (!stop.stop_requested()) {
        const int sizes[] = {1, 63, 64, 512, 1537, longest}, frames = sizes[random() % 6];
        moveParameters(instance, random, 3);
        playNotes(instance, random);
        {
            RealTimeGuard guard;
            instance.render(pointers.data(), frames);
        }
        for (const auto& channel : channels)
            wrong += !std::all_of(channel.begin(), channel.begin() + frames, [](float x) { return std::isfinite(x); });
    }
    EXPECT_EQ(wrong, 0) << "blocks with values that are no numbers";
}

}  // namespace

void stress(const Module& module, double seconds) {
    const bool hasDisplay = std::getenv("DISPLAY");
    if (hasDisplay) setenv("QT_QPA_PLATFORM", "xcb", 1);
    Instance stereo(module, *module.variant(""), 44100), mono(module, *module.variant("mono"), 96000);
    for (Instance* instance : {&stereo, &mono}) {
        instance->transport.playing = true;
        instance->audioThreadRuns = true;
    }
    const std::jthread threads[] = {
        std::jthread([&](std::stop_token stop) { renderUntil(stop, stereo, 1); }),
        std::jthread([&](std::stop_token stop) { renderUntil(stop, mono, 2); }),
        std::jthread([&](std::stop_token stop) {
            for (Random random(3); !stop.stop_requested(); std::this_thread::yield()) moveParameters(stereo, random, 5);
        }),
    };

    Random random(4);
    const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds);
    while (std::chrono::steady_clock::now() < end) {
        std::optional<View> view;
        if (hasDisplay) view.emplace(stereo);
        for (Instance* instance : {&stereo, &mono}) {
            const std::vector<Chunk> session = instance->save();
            EXPECT_GE(session.size(), 3u);
            moveParameters(*instance, random, 20);
            module.handleEvents(10);
            instance->idle();
            if (view) view->idle();
            instance->restore(session);
        }
        module.fireTimers(3);
    }
}
