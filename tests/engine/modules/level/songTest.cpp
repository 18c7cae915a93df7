// What keeps time with the song: Pumper and Metronome.
#include <gtest/gtest.h>

#include <cmath>

#include "framework/keyedData.h"
#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

using namespace Zov::N4;

namespace {

std::vector<float> gains(RunningModule& pumper, int frames) {
    return pumper.process(constant(frames))[0];
}

// The last frames before the gain starts to fall.
std::vector<int> dives(const std::vector<float>& gain) {
    std::vector<int> frames;
    for (int i = 0; i + 1 < std::ssize(gain); ++i)
        if (gain[i + 1] < gain[i] && (i == 0 || gain[i] >= gain[i - 1])) frames.push_back(i);
    return frames;
}

std::vector<int> clicks(const std::vector<float>& signal) {
    std::vector<int> frames;
    for (int i = 0; i < std::ssize(signal); ++i)
        if (std::abs(signal[i]) > (i ? 2 * std::abs(signal[i - 1]) : 0)) frames.push_back(i);
    return frames;
}

std::vector<int> every(int period, int first, int end) {
    std::vector<int> frames;
    for (int frame = first; frame < end; frame += period) frames.push_back(frame);
    return frames;
}

}  // namespace

TEST(Pumper, TriggersOncePerPeriodAtAnyShiftAndPlace) {
    struct Case {
        const char* speed;
        float shift;
        double position;
        int period, first;
    };
    for (const Case& test : {Case{"1/4", 0.5f, 0, 24000, 0}, Case{"1/32", 0, 0, 3000, 1200},
                             Case{"1/32", 1, 0, 3000, 1800}, Case{"1/8T", 0.75f, -1e6, 8000, 1200}}) {
        RunningModule pumper("Pumper");
        pumper.choose("Speed", test.speed);
        pumper.set("Shift", test.shift);
        pumper.jumpTo(test.position);
        EXPECT_EQ(dives(gains(pumper, 96000)), every(test.period, test.first, 96000)) << test.speed;
    }
}

TEST(Pumper, DivesHoldsAndRecoversWithoutAStep) {
    RunningModule pumper("Pumper");
    pumper.set("ReleaseShape", 0);
    std::vector<float> gain = gains(pumper, 24000);
    EXPECT_NEAR(gain[144], 0.04 + 0.96 * 0.1, 0.001);  // half of 6 ms
    EXPECT_NEAR(gain[400], 0.05, 0.001);
    EXPECT_NEAR(gain[552 + 8880], 0.04 + 0.96 * 0.1, 0.001);  // half of 370 ms
    EXPECT_EQ(gain[18400], 1);
    pumper.set("ReleaseShape", 0.5f);  // the higher, the sooner it is back
    EXPECT_NEAR(gains(pumper, 24000)[552 + 1776], 0.04 + 0.96 * std::pow(0.01, std::pow(0.9, 10)), 0.002);

    pumper.choose("Speed", "1/8");
    pumper.set("ReleaseShape", 0.1f);
    EXPECT_LT(largestStep(gains(pumper, 48000)), 0.016f);
}

TEST(Pumper, NotesAndTheButtonTriggerAlsoInSilence) {
    RunningModule pumper("Pumper");
    pumper.choose("AutoOn", "By MIDI");
    pumper.set("Trigger", 1);
    pumper.reset();
    pumper.noteOff(60);
    EXPECT_EQ(std::ranges::min(gains(pumper, 30000)), 1);

    pumper.noteOn(60);
    pumper.render(480);
    EXPECT_TRUE(pumper.isSilent());
    EXPECT_NEAR(ask<float>(*pumper, fourCharCode("crps")).value(), 0.01, 1e-6);
    EXPECT_LT(gains(pumper, 30000)[0], 0.06f);

    const int changes = ask<std::int32_t>(*pumper, 10).value();
    pumper.set("Trigger", 1);
    pumper.set("Depth", 0.5f);
    EXPECT_EQ(ask<std::int32_t>(*pumper, 10), changes + 1);
    EXPECT_EQ(pumper->getParameter(pumper.indexOf("Trigger")), 0);
    EXPECT_NEAR(std::ranges::min(gains(pumper, 1000)), 0.257, 0.002);
}

TEST(Metronome, ClicksOnEveryBeatAndStressesTheFirst) {
    struct Case {
        double bar, position;
        int period, beats, block;
    };
    for (const Case& test : {Case{4, 0, 24000, 4, 64}, Case{3.5, -7, 12000, 7, 512}, Case{0.125, 0, 12000, 1, 32768}}) {
        RunningModule metronome("Metronome", 48000, test.block);
        metronome.set("On", 1);
        metronome.setBarLength(test.bar);
        metronome.jumpTo(test.position);
        const std::vector<float> sound = metronome.render(120000, test.block)[1];
        ASSERT_EQ(clicks(sound), every(test.period, 0, 120000));
        for (int beat = 0; beat * test.period < 120000; ++beat) {
            const auto click = std::span(sound).subspan(beat * test.period, 4000);
            const bool first = beat % test.beats == 0;
            EXPECT_NEAR(click[0], first ? 0.285 : 0.215, 0.001);
            EXPECT_NEAR(std::ranges::find_if(click, [](float x) { return x < 0; }) - click.begin(), first ? 24 : 48, 1);
            EXPECT_NEAR(std::abs(click[2 * 415] / click[0]), std::exp(-2), 0.001);
        }
        EXPECT_EQ(metronome.loudestInSilence, 0);
    }
}

TEST(Metronome, ClicksOnTheChosenOutputAndTellsTheInstanceWhenPolled) {
    struct Instance : N4Instance {
        using N4Instance::N4Instance;
        bool setData(int key, const void* bytes, int length) override {
            if (key == fourCharCode("play")) told.push_back(exactValueOf<std::uint8_t>(bytes, length).value());
            return N4Instance::setData(key, bytes, length);
        }
        std::vector<int> told;
    };
    kxStreamInfo stream;
    stream.setTotalChannelCount(4);
    Instance instance(nullptr, nullptr, &stream);
    tell(instance, DataKey::AuxOutput, std::array<std::int32_t, 2>{2, 1});
    kxDSP& metronome =
        *instance.createPatch(*parseXml("<N4Patch><N4Part Type='Metronome'><On>1</On></N4Part></N4Patch>"))->part(0);
    for (const int bus : {2, 1}) {
        metronome.setParameter(6, static_cast<float>(bus) / 16);
        float samples[4][16], *const out[] = {samples[0], samples[1], samples[2], samples[3]};
        int flags = zovPlugin::ProcessFlags::ClearOutputs;
        instance.process(nullptr, out, 16, flags, 0);
        for (int channel = 0; channel < 4; ++channel) EXPECT_EQ(samples[channel][0] > 0, channel / 2 == bus - 1);
    }
    EXPECT_TRUE(instance.told.empty());
    for (const float on : {1.0f, 1.0f, 0.0f}) {
        metronome.setParameter(0, on);
        instance.pollObserver();
    }
    EXPECT_EQ(instance.told, (std::vector{1, 0}));
}
