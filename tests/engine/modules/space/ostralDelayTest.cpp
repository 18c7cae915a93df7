#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "engine/core/registry.h"
#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

namespace {

// Where the wet output leaves silence: frames after the impulse, and the value.
std::vector<std::pair<int, float>> echoes(const std::vector<float>& signal) {
    std::vector<std::pair<int, float>> found;
    for (int i = 1; i < static_cast<int>(signal.size()); ++i)
        if (std::abs(signal[i]) > 0.05f) found.emplace_back(i, signal[i]);
    return found;
}

TEST(OstralDelay, PlaysEchoesOnTimeAndFromTheRightSide) {
    constexpr int spacing = 18000;  // three quarters of a beat
    const struct {
        const char* what;
        float pingPong, sync, time;
        int right, left;
    } cases[] = {
        {"synced, in turns", 1, 1, 0.44f, spacing, 2 * spacing},
        {"synced", 0, 1, 0.44f, spacing - 1, spacing},
        {"free, in turns", 1, 0, 0.25f, 6022, 12045},  // 250.9375 ms
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        RunningModule delay("OstralDelay");
        delay.set("Mode", c.pingPong);
        delay.set("Sync", c.sync);
        delay.set("Time", c.time);
        delay.set("HighCut", 1);
        delay.set("LowCut", 0);
        delay.set("Feedback", 1);
        delay.set("Mix", 1);
        delay.process(noise(96000, 0));
        const StereoSignal out = delay.process(impulse(5 * spacing));
        const auto left = echoes(out[0]), right = echoes(out[1]);
        ASSERT_GE(left.size(), 2u);
        ASSERT_GE(right.size(), 2u);
        EXPECT_EQ(left[0].first, c.left);
        EXPECT_EQ(right[0].first, c.right);
        EXPECT_NEAR(left[0].second, 1, 0.01);
        EXPECT_NEAR(right[0].second, 1, 0.01);
        // Repeats come at the period of the line, 0.98 times as loud.
        EXPECT_NEAR(right[1].second / right[0].second, 0.98, 0.01);
        EXPECT_EQ(right[1].first - right[0].first, c.pingPong > 0 ? c.left : spacing);
    }
}

TEST(OstralDelay, HalvesNoteLengthsThatExceedTheLine) {
    RunningModule delay("OstralDelay");
    delay.stream.setTempo(40);
    delay.set("Time", 1);  // 8/4: 1152000 frames, a quarter of which fit
    delay.set("Mix", 1);
    delay.set("HighCut", 1);
    delay.process(noise(96000, 0));
    const auto right = echoes(delay.process(impulse(400000))[1]);
    ASSERT_FALSE(right.empty());
    EXPECT_EQ(right[0].first, 288000);
}

TEST(OstralDelay, KeepsItsRepeatsAliveNearHalfTheSampleRate) {
    RunningModule delay("OstralDelay", 22050);
    delay.set("HighCut", 0.97f);
    delay.set("Mix", 1);
    const StereoSignal out = delay.process(noise(22050));
    for (const float sample : out[0]) ASSERT_LT(std::abs(sample), 10);
}

TEST(OstralDelay, PreparesItselfWhenNobodyDid) {
    kxStreamInfo stream;
    const std::unique_ptr<kxDSP> delay(Zov::N4::findModuleType("OstralDelay")->create(nullptr, &stream));
    StereoSignal signal = noise(512);
    float* const channels[] = {signal[0].data(), signal[1].data()};
    int flags = 0;
    delay->process(channels, channels, 512, flags, 0);
    EXPECT_EQ(signal, noise(512)) << "at first it adds nothing";
}

TEST(OstralDelay, BringsUpNoOldSoundWhenTimeGrowsDuringARest) {
    RunningModule delay("OstralDelay");
    delay.set("Feedback", 0);
    delay.set("Mix", 1);
    delay.process(noise(48000));
    delay.ringOut(480000);
    ASSERT_TRUE(delay.isSilent());
    delay.render(9600);
    delay.set("Time", 1);  // 4 s and 8 s
    EXPECT_LT(peakOf(delay.process(silence(8 * 48000))), 1e-5f);
}

TEST(OstralDelay, EchoesThatWereSilencedDontComeBack) {
    for (const int pause : {0, 64, 9600}) {
        RunningModule delay("OstralDelay");
        delay.set("Mix", 1);
        delay.process(noise(48000));
        delay.midi(MidiEvent::Controller, MidiController::AllSoundOff, 0);
        delay.render(pause);
        EXPECT_LT(peakOf(delay.process(silence(48000))), 1e-5f) << pause;
    }
}

TEST(OstralDelay, ForgetsItsLineWhenTold) {
    RunningModule delay("OstralDelay");
    delay.set("Mix", 1);
    delay.process(noise(48000));
    EXPECT_TRUE(delay->setData(8, nullptr, 0));
    EXPECT_LT(levelDb(delay.process(noise(4800, 0))[0]), -60);
    EXPECT_FALSE(delay->setData(9, nullptr, 0));
}

}  // namespace
