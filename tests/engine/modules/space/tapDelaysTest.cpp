// The delays with many taps or heads.
#include <algorithm>
#include <numbers>

#include "engine/core/SurroundChannel.h"
#include "framework/keyedData.h"
#include "tests/engine/modules/space/listening.h"

namespace Zov::N4 {
namespace {

TEST(MultiTapDelay, PlaysItsPatternAndRepeatsIt) {
    RunningModule delay("MultiTapDelay");
    setAndRest(delay, {{"Mix", 1}, {"Delay", 0.25f}});
    const StereoSignal out = delay.process(leftImpulse(31000));
    expectEchoes(out[0], {{6000, 0.472f}, {9000, 0.472f}, {15000, 0.6675f}, {24000, 0.472f}, {30000, 0.233f}});
    expectEchoes(out[1], {{6000, 0.472f}, {9000, 0.472f}, {18000, 0.6675f}, {24000, 0.472f}, {30000, 0.233f}});
}

TEST(MultiTapDelay, RepeatsOnlyTheTapsBehindThePlaceThatIsFed) {
    RunningModule delay("MultiTapDelay");
    setAndRest(delay, {{"Mix", 1}, {"Delay", 0.25f}, {"To", 0.6f}});  // from 24000 back to 15000
    EXPECT_EQ(echoFrames(delay.process(leftImpulse(37000))[1]),
              (std::vector{6000, 9000, 18000, 24000, 27000, 33000, 36000}));
}

TEST(MultiTapDelay, BlendsWhenItsFeedbackEntersElsewhere) {
    RunningModule delay("MultiTapDelay");
    setAndRest(delay, {{"Mix", 1}, {"Delay", 0.01f}});  // from tap to tap it is less than a block
    const StereoSignal tone = sine(48000, 50);
    delay.process(tone);
    for (const float to : {1.0f, 0.0f}) {
        delay.set("To", to);
        const std::vector<float> out = delay.process(tone)[0];
        EXPECT_LT(largestStep(out), 0.01f * peakOf(out)) << "to " << to;
    }
}

TEST(MultiTapDelay, TellsItsEditorWhatItNeeds) {
    RunningModule delay("MultiTapDelay"), other("MultiTapDelay");
    delay.set("Sync", 0);
    const kxParameterType* type = delay->getParameterInfo(delay.indexOf("Tap1Delay"))->type;
    EXPECT_EQ(other.shown("Tap1Delay"), "2.00/16th");
    EXPECT_EQ(type->getValueText(0.25f), "250") << "whoever was asked last";
    EXPECT_FLOAT_EQ(type->valueFromText("500", 0), 0.5f);
    EXPECT_EQ(delay.shown("Delay"), "1.00s");

    other.choose("Preset", "Three Swung");
    EXPECT_EQ((ask<std::array<float, 20>>(*other, 28).value()[5]), 0.813f);
    EXPECT_TRUE(ask<int>(*other, 30));
    other.set("To", 1);
    EXPECT_FALSE(ask<int>(*other, 30));
    other.set("Delay", 1);
    other.setTempo(60);
    EXPECT_TRUE(ask<int>(*other, 31));
    other.setTempo(50);
    EXPECT_FALSE(ask<int>(*other, 31));
}

TEST(MultiTapSurround, WalksItsEchoesAroundTheRoom) {
    RunningModule delay("MultiTapSurround", 48000, 512, 6);
    delay.choose("Preset", "Four Taps");
    const auto preset = ask<std::array<float, 25>>(*delay, 34).value();
    for (int i = 0; i < 25; ++i) delay->setParameter(9 + i, preset[i]);
    setAndRest(delay, {{"Mix", 1}, {"Delay", 0.25f}, {"Feedback", 0}});
    SurroundSignal in;
    in[SurroundChannel::Centre] = impulse(25000)[0];
    const SurroundSignal out = delay.processAll(in);
    expectEchoes(out[SurroundChannel::Left], {{6000, 0.6675f}, {12000, -0.191f * 0.6675f}});
    expectEchoes(out[SurroundChannel::Right], {{12000, 1.009f * 0.6675f}});
    expectEchoes(out[SurroundChannel::SideLeft], {{18000, 0.6675f}});
    expectEchoes(out[SurroundChannel::SideRight], {{24000, 0.6675f}});
    expectEchoes(out[SurroundChannel::Centre], {});
}

TEST(MultiTapSurround, DoesNotHearItselfWhileItIsMuted) {
    RunningModule delay("MultiTapSurround");
    setAndRest(delay, {{"Mix", 0.7f},
                       {"Delay", 0},
                       {"Tap1Rear", 1},
                       {"Tap2Rear", 1},
                       {"Tap3Rear", 1},
                       {"Tap4Rear", 1},
                       {"Tap5Rear", 1}});
    const auto rearLevel = [&] {
        const StereoSignal in = noise(4800);
        return levelDb(delay.processAll({in[0], in[1]})[SurroundChannel::SideLeft]);
    };
    rearLevel();
    const double before = rearLevel();
    EXPECT_EQ(channelWidth(delay.flags), 5);
    delay.patch->setChildParameter(delay.module, kxDSP::muteIndex, 1);
    delay.process(noise(1000 * 512));
    EXPECT_LT(rearLevel(), -100);
    delay.patch->setChildParameter(delay.module, kxDSP::muteIndex, 0);
    EXPECT_NEAR(rearLevel(), before - 1, 1);
}

void leaveOnlyLastTap(RunningModule& delay, const Settings& settings) {
    for (int tap = 1; tap < 8; ++tap) delay.set("Tap" + std::to_string(tap), 0);
    delay.set("Tap8Filter", 0);
    delay.set("Mix", 1);
    setAndRest(delay, settings);
}

TEST(FilterTapDelay, RepeatsAtTheLinkedOrItsOwnDelay) {
    RunningModule delay("FilterTapDelay");
    leaveOnlyLastTap(delay, {});
    const StereoSignal out = delay.process(leftImpulse(145000));
    expectEchoes(out[0], {{48000, 0.693f}, {96000, 0.346f}, {144000, 0.172f}});
    expectEchoes(out[1], {{48000, 0.231f}, {96000, 0.115f}, {144000, 0.057f}});

    delay.reset();
    delay.choose("FeedbackDelay", "16");
    leaveOnlyLastTap(delay, {{"Tap8Phase", 1}});
    expectEchoes(delay.process(leftImpulse(55000))[0], {{48000, -0.693f}, {54000, -0.346f}});
}

// Each tap alone against a plain filter, with the others of its four set otherwise.
TEST(FilterTapDelay, FiltersEachTapForItself) {
    for (int tap = 1; tap <= 8; ++tap) {
        RunningModule delay("FilterTapDelay"), open("FilterTapDelay");
        const std::string name = "Tap" + std::to_string(tap);
        for (RunningModule* module : {&delay, &open}) {
            for (int other = 1; other <= 8; ++other)
                module->set("Tap" + std::to_string(other) + "Pan", other == tap ? 0 : 1);
            module->set(name + "Cutoff", 0.5f);  // 800 Hz
            module->set(name + "Reso", 0.5f);
            module->set(name + "Filter", module == &open ? 0 : static_cast<float>(1 + tap % 3) / 3);
            setAndRest(*module, {{"Mix", 1}, {"Feedback", 0}, {"MasterDelay", 0}});
        }
        const std::vector<float> heard = delay.process(noise(9600))[0], in = open.process(noise(9600))[0];
        const double damping = 0.525, c = 1 - std::cos(2 * std::numbers::pi * 800 / 48000), r = damping * 0.5 * c;
        const double f = std::sqrt(r * r + 2 * c) - r;
        double low = 0, band = 0;
        for (int i = 1; i < 9600; ++i) {
            const double high = in[i] + (tap % 3 == 2 ? 0 : in[i - 1]) - low - damping * band;
            band += high * f;
            low += band * f;
            const double outputs[] = {0.5 * low, 0.5 * band, (1 - 0.2 * f * f) * high};
            ASSERT_NEAR(heard[i], outputs[tap % 3] * (0.8 * damping + 0.2), 1e-4) << name << " at " << i;
        }
    }
}

TEST(FilterTapDelay, ShiftsByAnOctaveAsItsDepthShows) {
    for (const auto& [depth, hz] : {std::pair(1.0f, 2000), std::pair(0.0f, 500)}) {
        RunningModule delay("FilterTapDelay");
        leaveOnlyLastTap(delay,
                         {{"Feedback", 0}, {"MasterDelay", 0}, {"ModMode", 1}, {"ModRate", 0}, {"ModDepth", depth}});
        EXPECT_EQ(delay.shown("ModDepth"), depth > 0 ? "+12.00" : "-12.00");
        const std::vector<float> out = delay.process(sine(48000, 1000))[0];
        EXPECT_NEAR(toneDb(std::span(out).last(24000), hz, 48000), 20 * std::log10(0.695), 0.2);
    }
}

TEST(TapeDelay, RepeatsWeakerOrLouderUntilTheTapeSaturates) {
    const auto repeats = [](float feedback, bool disabled) {
        RunningModule delay("TapeDelay");
        setAndRest(delay, {{"Mix", 1}, {"Highpass", 0}, {"Flutter", 0}, {"Feedback", feedback}});
        if (disabled) delay->patchDisabled();
        StereoSignal tone = sine(9600, 1000, 0.003f);
        for (auto& channel : tone) channel.resize(10 * 48000);
        const std::vector<float> out = delay.process(tone)[0];
        return std::pair(levelAt(out, 0.55, 0.65) - levelAt(out, 0.3, 0.4), peakOf(out));
    };
    EXPECT_NEAR(repeats(0.5f, false).first, -4.1, 0.1);
    const auto [growth, peak] = repeats(1, false);
    EXPECT_NEAR(growth, 1.9, 0.1);
    EXPECT_GT(peak, 0.2f);
    EXPECT_LT(peak, 1);
    EXPECT_NEAR(repeats(1, true).first, -7, 0.1);
}

TEST(TapeDelay, SpeedSetsTheTimeAndBendsWhatIsOnTheTape) {
    for (const float rate : {48000.0f, 96000.0f}) {
        RunningModule delay("TapeDelay", rate);
        setAndRest(delay, {{"Mix", 1}, {"Flutter", 0}, {"Feedback", 0}, {"Sync", 1}, {"Time", 1}, {"Speed", 0.5f}});
        const int second = static_cast<int>(rate);
        // Two bars don't fit the tape: one does, and takes twice its time.
        EXPECT_NEAR(echoFrames(delay.process(sine(5 * second, 500, 0.1f, rate))[0], 0.01f).at(0), 4 * second, 20);
        delay.set("Speed", 1);
        const std::vector<float> out = delay.render(3 * second / 2)[0];
        EXPECT_GT(toneDb(std::span(out).last(second / 4), 1000, rate), -22);
    }
}

TEST(TapeDelay, HoldsItsEchoesWhileTheTapeStands) {
    RunningModule delay("TapeDelay");
    setAndRest(delay, {{"Mix", 1}, {"Time", 0.5f}, {"Feedback", 0}});
    delay.process(sine(4800, 1000));
    delay.set("Speed", 0);
    EXPECT_EQ(delay.ringOut(6 * 48000)[0].size() / 48000, 6u);
    delay.set("Speed", 1);
    const StereoSignal out = delay.render(72000);
    EXPECT_GT(peakOf(out), 0.2f);
    EXPECT_LT(peakOf(out), 1);
}

}  // namespace
}  // namespace Zov::N4
