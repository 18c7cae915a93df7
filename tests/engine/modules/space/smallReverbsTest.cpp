#include <algorithm>

#include "engine/modules/space/reverb/Spring.h"
#include "framework/keyedData.h"
#include "tests/engine/modules/space/listening.h"

namespace {

TEST(EconomyReverb, AnswersAfterItsPreDelayAndDecaysAsSet) {
    RunningModule reverb("EconomyReverb");
    setAndRest(reverb, {{"Mix", 1}, {"PreDelay", 0.5f}});
    EXPECT_EQ(echoFrames(reverb.process(impulse(4800))[0], 1e-4f).at(0), 3001);
    for (const auto& [time, decay] : {std::pair(0.5f, 25.0), std::pair(1.0f, 9.0)}) {
        reverb.set("RevTime", time);
        reverb.process(noise(48000));
        EXPECT_NEAR(decayPerSecond(reverb), decay, 2);
    }
}

TEST(EconomyReverb, MutesForANewSizeThatComesInSmallSteps) {
    RunningModule reverb("EconomyReverb");
    setAndRest(reverb, {{"Mix", 1}});
    reverb.process(noise(24000));
    reverb.set("Size", 0.9993f);
    const double level = levelAt(reverb.process(noise(24000))[0], 0.3, 0.45);
    EXPECT_GT(level, -25);
    reverb.set("Size", 0.9986f);
    const StereoSignal out = reverb.process(noise(48000));
    EXPECT_LT(levelAt(out[0], 0.3, 0.45), -100);
    EXPECT_NEAR(levelAt(out[0], 0.8, 1), level, 3);
}

TEST(SpringReverb, ConvolvesAsAPlainSumDoes) {
    for (const auto& [rate, decimation] : {std::pair(44100.f, 3), std::pair(96000.f, 6)}) {
        const std::vector<float> taps = Zov::N4::Spring::response(decimation == 6);
        EXPECT_EQ(std::ranges::min_element(taps) - taps.begin(), decimation == 6 ? 18 : 16);
        EXPECT_LT(peakOf(std::span(taps).last(40)), 0.007f);

        Zov::N4::Spring spring;
        spring.prepare(rate);
        TunedFilterPair before, after;
        before.setPosition(11000 / rate);
        after.setPosition(11000 / rate);
        std::vector<float> history;
        float held = 0;
        const StereoSignal in = noise(4000);
        for (int i = 0; i < 4000; ++i) {
            const float low = before.process(in[0][i]);
            if (i % decimation == 0) {
                history.insert(history.begin(), low);
                held = 0;
                for (std::size_t tap = 0; tap < std::min(taps.size(), history.size()); ++tap)
                    held += taps[tap] * history[tap];
            }
            ASSERT_NEAR(spring.process(in[0][i]), after.process(held), 1e-5f) << i;
        }
    }
}

// Without diffusion the first two all-passes are plain delays, and the others pass a share at once.
TEST(SpringReverb, RepeatsTheChirpAlongItsLines) {
    RunningModule reverb("SpringReverb", 44100);
    setAndRest(reverb, {{"Mix", 1}, {"PreDelay", 0}, {"Diffusion", 0}, {"RevTime", 0}, {"Width", 1}});
    const StereoSignal out = reverb.process(impulse(22050));
    const auto peakAt = [&](int side, int frame) { return peakOf(std::span(out[side]).subspan(frame, 300)); };
    const float chirp = peakAt(0, 0), early = 0.25f * 0.25f * 0.5f * chirp;
    constexpr int diffused = 2425 + 1746 + 164;
    EXPECT_NEAR(peakAt(0, 1675) / chirp, 0.5, 0.05);
    EXPECT_LT(peakAt(0, 3000), 0.001f * chirp);
    EXPECT_NEAR(peakAt(0, diffused) / early, 1, 0.01);
    // The first line returns 8820 frames later: with one sign in itself, with the other in the second line.
    std::vector<float> apart(22050);
    for (int i = 0; i < 22050; ++i) apart[i] = out[1][i] - out[0][i];
    const auto likeness = [&](int delay) {
        float sum = 0, own = 0;
        for (int i = 0; i < 300; ++i) {
            sum += apart[diffused + delay + i] * out[0][diffused + i];
            own += out[0][diffused + i] * out[0][diffused + i];
        }
        return sum / own;
    };
    EXPECT_NEAR(likeness(6350 + 1), -0.5, 0.05);
    EXPECT_NEAR(likeness(8820 + 1), 0.5, 0.05);
}

TEST(SpringReverb, TheLongestTimeLosesNineDecibelsASecond) {
    RunningModule reverb("SpringReverb");
    setAndRest(reverb, {{"Mix", 1}, {"RevTime", 1}});
    const std::vector<float> out = reverb.process(impulse(120000))[0];
    EXPECT_NEAR(levelDb(std::span(out).subspan(48000, 24000)) - levelDb(std::span(out).last(24000)), 9.3, 1);
}

StereoSignal burst(int frames, int length) {
    StereoSignal signal = noise(length);
    for (auto& channel : signal) channel.resize(frames);
    return signal;
}

TEST(NonLinearReverb, GateStaysLevelAndStopsAtAnyRate) {
    for (const int rate : {48000, 96000}) {
        RunningModule reverb("NonLinearReverb", static_cast<float>(rate));
        setAndRest(reverb, {{"Mix", 1}});
        const StereoSignal out = reverb.process(burst(rate, rate / 100));
        const double levels[] = {levelAt(out[0], 0.1, 0.15, rate), levelAt(out[0], 0.15, 0.2, rate),
                                 levelAt(out[0], 0.2, 0.25, rate)};
        EXPECT_LT(std::ranges::max(levels) - std::ranges::min(levels), 2.5) << rate;
        EXPECT_LT(levelAt(out[0], 0.35, 1, rate), levels[0] - 60) << rate;

        setAndRest(reverb, {{"RevTime", 1}});
        reverb.reset();
        const StereoSignal longest = reverb.process(burst(4 * rate, rate / 10));
        EXPECT_LT(levelAt(longest[0], 3, 4, rate), levelAt(longest[0], 0.5, 1, rate) - 60) << rate;
    }
}

TEST(NonLinearReverb, GateClosesAfterLoudSoundAndAfterAChangeInIt) {
    RunningModule reverb("NonLinearReverb");
    reverb.process(noise(48000, 20));
    reverb.set("RevTime", 0.3f);
    reverb.process(noise(96000, 20));
    EXPECT_LT(peakOf(std::span<const float>(reverb.render(48000)[0]).last(4800)), 1e-7f);
}

TEST(NonLinearReverb, ReverseSwellsBeforeTheDelayedDrySound) {
    RunningModule reverb("NonLinearReverb");
    setAndRest(reverb, {{"Mix", 1}, {"Shape", 1}, {"Width", 0}});
    const StereoSignal out = reverb.process(burst(48000, 480));
    EXPECT_GT(levelAt(out[0], 0.15, 0.25), levelAt(out[0], 0, 0.05) + 15);
    EXPECT_NEAR(levelDb(out[1]) - levelDb(out[0]), 20 * std::log10(1.155), 0.01);

    setAndRest(reverb, {{"Mix", 0}, {"DryDelay", 0.5f}});
    const StereoSignal dry = reverb.process(leftImpulse(48000));
    expectEchoes(dry[0], {{18000, 1}});
    expectEchoes(dry[1], {});
}

TEST(SmallReverbs, TakeAKnobTurnedInSilenceAtOnce) {
    for (const auto& [type, key] :
         {std::pair("EconomyReverb", "Size"), std::pair("SpringReverb", "PreDelay"),
          std::pair("NonLinearReverb", "RevTime"), std::pair("NonLinearReverb", "DryDelay")}) {
        RunningModule turned(type), fresh(type);
        turned.process(noise(480));
        turned.ringOut(60 * 48000);
        turned.set(key, 0.45f);
        fresh.set(key, 0.45f);
        fresh.reset();
        EXPECT_TRUE(soundAlike(turned.process(noise(24000))[0], fresh.process(noise(24000))[0], 48000, 0.1))
            << type << key;
    }
}

TEST(SmallReverbs, BecomeFullyWetEachForItself) {
    for (const char* type : {"SpringReverb", "NonLinearReverb"}) {
        RunningModule send(type);
        EXPECT_TRUE(tell(*send, DataKey::FullyWet));
        RunningModule insert(type);
        const int mix = send.indexOf("Mix");
        EXPECT_EQ(send->getParameter(mix), 1);
        EXPECT_EQ(send->getParameterInfo(mix)->defaultValue, 1);
        EXPECT_EQ(insert->getParameter(mix), 0.5f);
        EXPECT_EQ(insert->getParameterInfo(mix)->defaultValue, 0.5f);
    }
}

}  // namespace
