// Choruses, flangers, the phaser, tremolo and the rotating speakers.
#include "engine/content/readers.h"
#include "framework/keyedData.h"
#include "presets/content/Wave.h"
#include "presets/content/content.h"
#include "tests/engine/modules/motion/trials.h"
#include "tests/support/TemporaryHome.h"

namespace {

using namespace Zov::N4;

// The peak of each millisecond, less the mean of all.
std::vector<float> swayOf(std::span<const float> signal) {
    std::vector<float> sway;
    for (; signal.size() >= 48; signal = signal.subspan(48)) sway.push_back(peakOf(signal.first(48)));
    float mean = 0;
    for (const float level : sway) mean += level / static_cast<float>(sway.size());
    for (float& level : sway) level -= mean;
    return sway;
}

double strongestSwayHz(std::span<const float> signal, double from, double to) {
    const std::vector<float> sway = swayOf(signal);
    std::pair best(-1000.0, 0.0);
    for (double hz = from; hz < to; hz += 0.01) best = std::max(best, std::pair(toneDb(sway, hz, 1000), hz));
    return best.second;
}

double sideAgainstMiddleDb(const StereoSignal& signal) {
    std::vector<float> middle, side;
    for (std::size_t i = 0; i < signal[0].size(); ++i) {
        middle.push_back(signal[0][i] + signal[1][i]);
        side.push_back(signal[0][i] - signal[1][i]);
    }
    return levelDb(side) - levelDb(middle);
}

TEST(Choruses, WidenOneChannelUntilTheirWidthIsTakenAway) {
    StereoSignal mono = noise(second);
    mono[1] = mono[0];
    const auto width = [&](const char* type, const Settings& settings) {
        return sideAgainstMiddleDb(WarmModule(type, settings).process(mono));
    };
    EXPECT_GT(width("VintageChorus", {{"Mix", 1}}), -3);
    EXPECT_LT(width("VintageChorus", {{"Mix", 0.4}}), -100);
    EXPECT_GT(width("Ensemble", {}), -6);
    EXPECT_LT(width("Ensemble", {{"Width", 0}}), -100);
    for (const char* voices : {"3", "4", "6"}) {
        for (const char* wave : {"Tri", "Sine"}) {
            EXPECT_GT(width("MultiChorus", {{"Mode", voices}, {"LfoWave", wave}}), -12) << voices << wave;
            EXPECT_LT(width("MultiChorus", {{"Mode", voices}, {"LfoWave", wave}, {"Width", 0}}), -100);
        }
    }
}

TEST(Choruses, HaveTheirVoicesAtTheDelaysThatAreSet) {
    const StereoSignal vintage =
        WarmModule("VintageChorus", {{"Depth", 0}, {"Mix", 1}, {"Feedback", 1}}).process(impulse(300));
    EXPECT_NEAR(vintage[0][0], 1, 0.005);
    EXPECT_EQ(peaksOf(vintage[0], 0.1f), std::vector{242});
    EXPECT_NEAR(vintage[0][242], 0.241, 0.002);
    EXPECT_EQ(peaksOf(vintage[1], 0.1f).at(0), 88);
    EXPECT_NEAR(vintage[1][88], 0.188, 0.002);

    // 6 ms are 288 frames, 5 ms 240. The cascade's second line gets the click at once and again 239 frames later.
    const auto voices = [](const char* count, int side) {
        WarmModule module("MultiChorus", {{"Depth", 0}, {"Mix", 1}, {"Mode", count}, {"LfoWave", "Tri"}});
        return peaksOf(module.process(impulse(1000))[side], 0.2f);
    };
    EXPECT_EQ(voices("3", 0), std::vector{287});
    EXPECT_EQ(voices("4", 1), (std::vector{287, 383}));
    EXPECT_EQ(voices("6", 0), (std::vector{144, 287, 383, 526}));
    EXPECT_EQ(voices("6", 1), (std::vector{383, 527, 622, 766}));

    WarmModule ensemble("Ensemble", {{"Depth", 0}, {"Delay", 0.5}, {"Mix", 1}, {"Width", 0}});
    EXPECT_EQ(peaksOf(ensemble.process(impulse(400))[0], 0.1f), (std::vector{260, 289, 318}));
}

TEST(VintageChorus, LightKeepsTimeDuringARest) {
    RunningModule module("VintageChorus");  // 1.8 Hz
    for (const float light : {0, 1, 0}) {
        module.render(second / 5);
        EXPECT_EQ(ask<float>(*module, fourCharCode("lfo ")), light);
    }
}

TEST(VintageFlanger, DelaysByItsShortestTime) {
    const auto out = WarmModule("VintageFlanger", {{"Depth", 0}, {"Feedback", 0}, {"Mix", 1}}).process(impulse(100));
    EXPECT_EQ(peaksOf(out[0], 0.1f), std::vector{40});
    EXPECT_NEAR(out[0][40], 0.755, 0.005);
}

TEST(Flanger, CombsAndInverts) {
    for (const int inverted : {0, 1}) {
        WarmModule module("Flanger", {{"Depth", 0}, {"Invert", inverted}});
        EXPECT_LT(module.gainDb(inverted ? 1333.3 : 666.7), -25);
        EXPECT_NEAR(module.gainDb(inverted ? 666.7 : 1333.3), 3.5, 0.1);
    }
}

TEST(Flanger, DelayAloneGlidesAllTheWay) {
    WarmModule module("Flanger", {{"Depth", 0}, {"Mix", 1}});
    module.set("PreDelay", 1);
    module.process(silence(second));
    EXPECT_EQ(peaksOf(module.process(impulse(1000))[0], 0.3f), std::vector{576});
}

TEST(Flanger, TriggerBringsItInAndLetsItGoWithinTwoQuarterNotes) {
    WarmModule module("Flanger", {{"Depth", 0}, {"Mix", 0}});
    module.set("Trigger", 1);
    EXPECT_LT(module.gainDb(666.7), -25);
    module.set("Trigger", 0);
    const StereoSignal out = module.process(sine(2 * second, 666.7, 1));
    EXPECT_LT(peakOf(part(out[0], second / 4, second / 4 + 200)), 0.6);
    EXPECT_NEAR(peakOf(part(out[0], second * 5 / 4, second * 5 / 4 + 200)), 1, 0.01);
}

TEST(Flangers, SingWithFullFeedbackUntilThePatchIsDisabled) {
    for (const char* type : {"Flanger", "VintageFlanger"}) {
        WarmModule module(type, {{"Feedback", 1}, {"Depth", 0.1}});
        module.process(noise(1000));
        module.render(2 * second);
        EXPECT_GT(peakOf(module.render(1000)), 0.01) << type;
        module->patchDisabled();
        module.set("Mix", 0.6f);
        module.render(2 * second);
        EXPECT_TRUE(module.isSilent()) << type;
    }
}

TEST(Phaser, HasItsNotchesAroundTheCentre) {
    const struct {
        const char* poles;
        double gains[3];
    } cases[] = {{"6", {2.3, -10.6, 3.3}}, {"8", {3.0, 3.2, 0.7}}};
    for (const auto& [poles, gains] : cases) {
        WarmModule module("Phaser", {{"Depth", 0}, {"Feedback", 0}, {"Poles", poles}});
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(module.gainDb(500 << i), gains[i], 0.1) << poles;
    }
}

TEST(Sweeps, MoveASineAtTheirRate) {
    for (const char* type : {"Phaser", "Flanger", "VintageFlanger", "VintageTremolo"}) {
        RunningModule module(type);
        module.choose("Rate", "2.00");
        const StereoSignal out = module.process(sine(4 * second, 1000));
        EXPECT_NEAR(strongestSwayHz(out[0], 1.3, 3), 2, 0.03) << type;
    }
}

TEST(Feedback, StaysBoundedAtLowSampleRates) {
    const std::pair<const char*, Settings> cases[] = {
        {"VintageFlanger", {{"Feedback", 1}, {"Headroom", 1}}},
        {"VintageChorus", {{"Feedback", 1}}},
        {"Phaser", {{"Feedback", 1}, {"LowCut", 1}, {"Depth", 1}}},
        {"Phaser", {{"Feedback", 1}, {"LowCut", 1}, {"Depth", 0}, {"Centre", 1}, {"Poles", 0}}}};
    for (const auto& [type, settings] : cases)
        for (const float rate : {22050, 32000, 40000})
            EXPECT_LT(peakOf(WarmModule(type, settings, rate).process(noise(2 * second, 0.25f))), 20) << type << rate;
}

TEST(SyncedLfos, SoundTheSameAtTheSamePlaceOfABarAfterAnyJump) {
    for (const char* type : {"Flanger", "Phaser", "VintageTremolo"}) {
        const auto after = [&](double position) {
            WarmModule module(type, {{"Sync", 1}, {"Rate", "4/4"}});
            module.process(silence(7777));
            module.jumpTo(position);
            module.process(silence(3 * second));
            return module.process(sine(second / 4, 500))[0];
        };
        const auto distance = [](std::vector<float> a, const std::vector<float>& b) {
            std::ranges::transform(a, b, a.begin(), std::minus());
            return peakOf(a);
        };
        EXPECT_LT(distance(after(1), after(-23)), 0.005) << type;
        EXPECT_GT(distance(after(1), after(2.5)), 0.05) << type;
    }
}

TEST(VintageTremolo, ShapesReachTheirDepthAndPanningTakesTurns) {
    const auto wave = WarmModule("VintageTremolo", {{"Shape", "Sine"}, {"Rate", 0.3}}).process(constant(2 * second));
    EXPECT_NEAR(std::ranges::min(wave[0]), 0.2494, 0.002);
    EXPECT_NEAR(std::ranges::max(wave[0]), 1, 0.002);
    EXPECT_EQ(wave[0], wave[1]);

    WarmModule module("VintageTremolo",
                      {{"Sync", 1}, {"Rate", "4"}, {"Depth", 1}, {"Mode", "Pan"}, {"SyncPhase", 0.75}});
    const auto square = module.process(constant(second));
    EXPECT_LT(square[0][5900], 0.01);  // on from a quarter of the beat
    EXPECT_GT(square[0][9000], 0.95);
    EXPECT_LT(square[1][17900], 0.01);
    EXPECT_GT(square[1][21000], 0.95);
}

TEST(RotarySpeaker, SwaysAtTheHornsSpeedInBothModels) {
    for (const char* model : {"A", "B"}) {
        for (const auto& [speed, hz] : {std::pair("Fast", 6.52), std::pair("Slow", 1.70)}) {
            WarmModule module("RotarySpeaker", {{"Speed", speed}, {"Model", model}});
            EXPECT_NEAR(strongestSwayHz(module.process(sine(4 * second, 3000, 0.1f))[0], 0.5, 1.9 * hz), hz, 0.03)
                << model;
        }
    }
}

TEST(RotarySpeaker, HornSlowsDownInASecondAndDrumInFour) {
    const auto swayAfter = [](double balance, double hz, int frames) {
        WarmModule module("RotarySpeaker", {{"Balance", balance}, {"Drive", 0}, {"Xover", 1}});
        module.choose("Speed", "Slow");
        const auto out = module.process(sine(frames + 2 * second, hz, 0.1f));
        return strongestSwayHz(part(out[0], frames, frames + 2 * second), 1, 7);
    };
    EXPECT_NEAR(swayAfter(1, 3000, second), swayAfter(1, 3000, 6 * second), 0.1);
    EXPECT_NEAR(swayAfter(0, 1000, second), 5.77 - 2 * 1.17, 0.3);
    EXPECT_NEAR(swayAfter(0, 1000, 4 * second), 1.42, 0.05);
}

TEST(RotarySpeaker, ComesToAStandstill) {
    WarmModule module("RotarySpeaker");
    module.choose("Speed", "Stop");
    module.process(silence(14 * second));
    const auto out = module.process(sine(second, 3000, 0.1f));
    EXPECT_LT(peakOf(swayOf(part(out[0], second / 2, second))), 0.01 * peakOf(out[0]));
}

TEST(ConvolutionLeslie, AddsTheResponseOfTheAngleAndNoHiss) {
    const TemporaryHome home;
    Wave wave{std::vector(3 * 23, 0.0f), 1, second, Wave::Float32, 23};
    wave.samples[5] = wave.samples[23 + 17] = wave.samples[46 + 22] = 1;
    wave.write(content::absolutePath("tonewheels/leslie760.wav"));
    RunningModule module("ConvolutionLeslie");  // ten responses a second
    const auto out = module.process(clicks(second / 2, {100, 5000, 10000, 15000}));
    EXPECT_EQ(peaksOf(out[1], 1e-5f), (std::vector{100, 105, 5000, 5017, 10000, 10022, 15000, 15005}));
    EXPECT_NEAR(out[0][5017], 0.2, 1e-5);
}

TEST(ConvolutionLeslie, TurnsWithTheCabinetThatComesWithIt) {
    const TemporaryHome home;
    makeCabinet(content::sharedFolder("Content"));
    const auto out = RunningModule("ConvolutionLeslie").process(sine(3 * second, 1000, 0.1f));
    EXPECT_GT(toneDb(swayOf(out[0]), 2.51, 1000), -40);
    EXPECT_LT(peakOf(out), 0.3);
}

TEST(ConvolutionLeslie, LeavesTheSoundAloneWithoutAFileOfUse) {
    const TemporaryHome home;
    const StereoSignal in = noise(2000);
    const auto passes = [&] { return RunningModule("ConvolutionLeslie").process(in) == in; };
    EXPECT_TRUE(passes());
    const std::vector few(100, 0.5f), many(1025, 0.5f);
    const std::pair<Wave, bool> cases[] = {
        {{few, 2}, true}, {{few, 1, second, Wave::Int16}, true}, {{many}, true}, {{few}, false}};
    for (const auto& [wave, refused] : cases) {
        wave.write(content::absolutePath("tonewheels/leslie760.wav"));
        EXPECT_EQ(passes(), refused);
    }
}

}  // namespace
