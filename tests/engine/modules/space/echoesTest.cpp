// The delays with one tap for each side, and what holds for all of the group.
#include "framework/keyedData.h"
#include "tests/engine/modules/space/listening.h"

namespace {

TEST(Delay, RoutesItsEchoesAsItsModeSays) {
    RunningModule delay("Delay", 44100);
    setAndRest(delay, {{"Mix", 1}, {"Mode", 0.5f}, {"Feedback", 0.8f}, {"Ratio", 1}});
    StereoSignal out = delay.process(impulse(44110));
    expectEchoes(out[0], {{22050, 0.997f}, {44100, 0.756f}});
    expectEchoes(out[1], {{11025, 0.997f}, {22050, 0.867f}, {33075, 0.754f}, {44100, 0.655f}});

    delay.reset();
    setAndRest(delay, {{"Mode", 1}, {"Ratio", 0.504f}});
    out = delay.process(leftImpulse(50000));
    expectEchoes(out[0], {{44100, 0.756f}});
    expectEchoes(out[1], {{22050, 0.997f}});

    delay.reset();
    setAndRest(delay, {{"Mode", 0}, {"Ratio", 0}});  // only the longer tap is fed back
    out = delay.process(leftImpulse(44110));
    expectEchoes(out[0], {{11025, 0.499f}, {33075, 0.378f}});
    expectEchoes(out[1], {{22050, 0.499f}, {44100, 0.378f}});
}

TEST(Delays, FollowTheTempoWithoutAClick) {
    for (const char* type : {"Delay", "FinalDelay", "MultiTapDelay", "FilterTapDelay", "DiffuserDelay"}) {
        RunningModule delay(type), fresh(type);
        const char* const feedback = std::string_view(type) == "DiffuserDelay" ? "Fdbk" : "Feedback";
        for (RunningModule* module : {&delay, &fresh}) setAndRest(*module, {{"Mix", 1}, {feedback, 0}});
        StereoSignal tone = sine(5 * 48000, 50);
        for (auto& channel : tone)
            for (int i = 0; i < 4800; ++i) channel[i] *= static_cast<float>(i) / 4800;
        const auto part = [&](int from, int to) {
            return StereoSignal{std::vector(&tone[0][from], &tone[0][to]), std::vector(&tone[1][from], &tone[1][to])};
        };
        delay.process(part(0, 96000));
        delay.setTempo(97);
        const std::vector<float> out = delay.process(part(96000, 192000))[0];
        EXPECT_LT(largestStep(out), 0.02f * peakOf(out)) << type;

        fresh.setTempo(97);
        EXPECT_NEAR(fresh.process(part(0, 192000))[0].back(), out.back(), 1e-3f) << type;
    }
}

TEST(DynamicDelay, DucksOrOpensItsEchoesByTheInput) {
    for (const float amount : {0.0f, 1.0f}) {
        RunningModule delay("DynamicDelay");
        setAndRest(delay, {{"Mix", 1}, {"EnvMix", amount}, {"Feedback", 0}});
        const double during = levelAt(delay.process(noise(48000))[0], 0.6, 1);
        const double after = levelAt(delay.render(24000)[0], 0.4, 0.5);
        EXPECT_LT(amount == 0 ? during : after, -100);
        EXPECT_NEAR(amount == 0 ? after : during, -13.8, 0.5);
    }
    RunningModule delay("DynamicDelay"), other("DynamicDelay");
    EXPECT_TRUE(tell(*delay, DataKey::FullyWet));
    EXPECT_EQ(delay.shown("Time"), "500ms");
    EXPECT_EQ(other.shown("Time"), "4");
}

TEST(FinalDelay, SplitsOrCrossesItsSides) {
    RunningModule delay("FinalDelay");
    setAndRest(delay, {{"Mix", 1}, {"Sync", 0}, {"Time", 0.25f}, {"Ratio", 0}, {"Feedback", 0}});
    EXPECT_EQ(delay.shown("Time"), "251ms");
    StereoSignal out = delay.process(impulse(48000));
    expectEchoes(out[0], {{6022, 0.823f}});
    expectEchoes(out[1], {{12045, 0.412f}});

    setAndRest(delay, {{"Sync", 1}, {"Time", 0.44f}, {"Ratio", 0.5f}, {"Feedback", 0.5f}});
    out = delay.process(leftImpulse(40000));
    expectEchoes(out[1], {{17999, 0.823f}});
    expectEchoes(out[0], {{35999, 0.34f}});
}

TEST(FinalDelay, SingsAtItsResonanceUntilItIsCleared) {
    RunningModule delay("FinalDelay");
    setAndRest(delay, {{"Mix", 1}, {"Time", 0}, {"Feedback", 1}, {"FdbkFilterReso", 1}});
    delay.process(noise(480));
    delay.render(96000);
    const StereoSignal song = delay.render(48000);
    EXPECT_GT(peakOf(song), 0.9f);
    EXPECT_LT(peakOf(song), 2);
    const std::vector<Band> spectrum = bands(song[0], 48000);
    EXPECT_NEAR(std::ranges::max(spectrum, {}, &Band::db).hz, 1000, 150);

    for (const int channel : {1, 0}) {
        MidiEvent soundOff = midiMessage(MidiEvent::Controller, MidiController::AllSoundOff, 0);
        soundOff.channel = static_cast<std::uint8_t>(channel);
        delay->midiIn(soundOff);
        EXPECT_EQ(levelAt(delay.render(7200)[0], 0.03, 0.15) < -40, channel == 0);
    }
}

TEST(Diffusers, BeginEarlyOnOppositeSides) {
    for (const int second : {0, 1}) {
        RunningModule delay(second ? "DiffusorDelayMKII" : "DiffuserDelay");
        setAndRest(delay, {{"Mix", 1}, {"Delay", 0.5f}});
        const StereoSignal out = delay.process(impulse(20000));
        EXPECT_EQ(echoFrames(out[second], 0.001f).at(0), 13906);
        EXPECT_EQ(echoFrames(out[1 - second], 0.001f).at(0), 13292);
        EXPECT_NEAR(out[second][13906], 0.0108f, 0.0001f);
        EXPECT_NEAR(out[1 - second][13292], 0.0108f, 0.0001f);

        delay.set("Delay", 0.6f);
        EXPECT_LT(levelAt(delay.render(48000)[0], 0.1, 1), -100) << "a new time drops the old echoes";
    }
}

TEST(ReverbsAndDelays, AnswerAShortNoteHoweverLate) {
    const struct {
        const char* type;
        Settings settings;
        double seconds;  // in which nothing is to be heard
        float rate = 48000;
    } cases[] = {
        {"OstralDelay", {{"Time", 0.9f}}, 2.4},
        {"StereoReverb", {{"PreDelay", 0.9f}, {"ReverbDelay", 0.9f}}, 0.4},
        {"SurroundReverb", {{"PreDelay", 0.9f}, {"ReverbDelay", 1}, {"Density", 0}, {"Ambience", 1}}, 0.6},
        {"EconomyReverb", {{"PreDelay", 0.9f}}, 0.2},
        {"SpringReverb", {{"PreDelay", 0.9f}}, 0.2},
        {"NonLinearReverb", {{"PreDelay", 0.9f}}, 0.2},
        {"Delay", {{"Time", 0.9f}}, 2.9},
        {"DynamicDelay", {{"Time", 0.9f}}, 2.9},
        {"FinalDelay", {{"Time", 0.9f}}, 2.4},
        {"MultiTapDelay", {{"Delay", 0.9f}}, 0.4},
        {"MultiTapSurround", {{"Delay", 0.9f}}, 0.4},
        {"FilterTapDelay", {{"MasterDelay", 0.9f}}, 0.7},
        {"DiffuserDelay", {{"Delay", 0.9f}}, 0.5},
        {"DiffusorDelayMKII", {{"Delay", 0.9f}}, 0.5},
        {"TapeDelay", {{"Time", 0.9f}}, 3.1, 96000},
        {"TapeDelay", {{"Time", 0.9f}, {"Speed", 0.5f}}, 6.3, 22050},
    };
    for (const auto& [type, settings, seconds, rate] : cases) {
        SCOPED_TRACE(type);
        RunningModule module(type, rate);
        module.set("Mix", 1);
        setAndRest(module, settings);
        module.process(noise(static_cast<int>(rate) / 200));
        const std::vector<int> heard = echoFrames(module.render(static_cast<int>((seconds + 0.3) * rate))[1], 0.001f);
        ASSERT_FALSE(heard.empty());
        EXPECT_GT(heard[0], (seconds - 0.005) * rate);
    }
}

}  // namespace
