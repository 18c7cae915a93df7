#include <gtest/gtest.h>

#include <cmath>

#include "framework/keyedData.h"
#include "tests/engine/modules/rig/SetModule.h"
#include "tests/support/signals.h"

namespace {

float gainOf(double db) {
    return static_cast<float>(std::pow(10, db / 20));
}

double settledGainDb(RunningModule& module, double inputDb, double hz = 1000) {
    const StereoSignal input = sine(4800, hz, gainOf(inputDb));
    for (int i = 0; i < 20; ++i) module.process(input);
    return levelDb(module.process(input)[1]) - levelDb(input[1]);
}

float meter(RunningModule& module, int key) {
    return ask<float>(*module, key).value();
}

// Calls back after each knob of the module has jumped from one end to the other while the tone plays.
template <typename Check>
void forEachKnobJump(const char* type, const Settings& settings, const StereoSignal& tone, Check check) {
    for (int index = 0; index < RunningModule(type)->getParameterCount(false); ++index)
        for (const float to : {0.0f, 1.0f}) {
            SetModule module(type, settings);
            SCOPED_TRACE(std::string(type) + " " + module->getParameterInfo(index)->key + " to " + std::to_string(to));
            module->setParameter(index, 1 - to);
            const StereoSignal before = module.process(tone);
            module->setParameter(index, to);
            check(module, before, module.process(tone));
        }
}

}  // namespace

TEST(Dynamics, SettledGains) {
    struct Case {
        const char* type;
        Settings settings;
        double inputDb, gainDb, hz = 1000;
    };
    const Case cases[] = {
        {"Compressor", {}, -30, 0},
        {"Compressor", {}, -14, -3},
        {"Compressor", {}, -8, -6},
        {"Compressor", {{"Mode", 0.5f}}, -8, -4.7},
        {"Compressor", {{"Mode", 1}}, -8, -6},
        {"Compressor", {{"Threshold", 0}, {"Output", 1}}, 20, 20 - 30.3},  // beyond the curve's last point
        {"Compressor", {{"LowSens", 1}}, -20, -6, 10},
        {"Compressor", {{"HighSens", 0}}, -8, 0, 10000},
        {"Dyn3Compressor", {}, -60, 16.3},
        {"Dyn3Compressor", {}, -20, -4.1},
        {"Dyn3Compressor", {}, 12, -27.8},
        {"Maximizer", {}, -60, 20.9},
        {"Maximizer", {}, 0, -5.1},
        {"Maximizer", {{"LookAhead", 0.5f}}, 0, -5.1},
        {"Maximizer", {{"Knee", 1}}, -26, 20.9 - 6},
        {"DeEsser", {}, -40, 0, 8000},
        {"DeEsser", {}, -20, -8.7, 8000},
        {"DeEsser", {{"Pressure", 0.5f}}, -50, 10, 8000},
        {"DeEsser", {}, -6, 0, 500},
        {"Gate", {{"Range", 0.75f}}, -31, -12},
        {"Gate", {{"Range", 0.25f}}, -29, -12},
        {"Gate", {{"Range", 0.75f}, {"KeyFilter", 0.5f}, {"Highpass", 0.8f}}, -6, -12},
        {"Gate", {{"Range", 0.75f}, {"KeyFilter", 0.5f}, {"Lowpass", 0.1f}}, -6, -12},
        {"Transient", {{"Output", 0}}, -6, -20},
    };
    for (const Case& test : cases) {
        SetModule module(test.type, test.settings);
        EXPECT_NEAR(settledGainDb(module, test.inputDb, test.hz), test.gainDb, 0.2)
            << test.type << ", case " << &test - cases;
    }
}

TEST(Dynamics, NoKnobMakesAHoleOrABlast) {
    StereoSignal tones = sine(24000, 500, 0.25f);
    const StereoSignal high = sine(24000, 9000, 0.25f);
    for (int side = 0; side < 2; ++side)
        for (int i = 0; i < 24000; ++i) tones[side][i] += high[side][i];
    const std::pair<const char*, Settings> modules[] = {
        {"Compressor", {}}, {"Dyn3Compressor", {}}, {"DeEsser", {}}, {"Gate", {}}, {"Gate", {{"KeyFilter", 1}}}};
    for (const auto& [type, settings] : modules)
        forEachKnobJump(
            type, settings, tones, [](RunningModule&, const StereoSignal& before, const StereoSignal& after) {
                const float from = peakOf(std::span(before[0]).last(480)), to = peakOf(std::span(after[0]).last(480));
                EXPECT_LT(peakOf(after), 1.6f * std::max(from, to) + 0.01f);
                for (int start = 0; start < 24000; start += 96)
                    ASSERT_GT(peakOf(std::span(after[0]).subspan(start, 96)), 0.5f * std::min(from, to) - 0.01f)
                        << start;
            });
}

TEST(Dynamics, MetersMoveWithTheGain) {
    RunningModule compressor("Compressor"), dyn3("Dyn3Compressor"), deEsser("DeEsser"), maximizer("Maximizer");
    const int gainKey = fourCharCode("metr"), left = fourCharCode("rmtl"), right = fourCharCode("rmtr");
    EXPECT_EQ(meter(compressor, gainKey), 1);
    settledGainDb(compressor, -8);
    settledGainDb(deEsser, -20, 8000);
    for (int read = 0; read < 2; ++read) {  // the same again
        EXPECT_NEAR(meter(compressor, gainKey), 0.5, 0.01);
        EXPECT_NEAR(meter(deEsser, 5), 0.36, 0.02);
    }

    settledGainDb(dyn3, -20);
    EXPECT_NEAR(meter(dyn3, gainKey), gainOf(-20.6), 0.005);
    const float reduction = meter(dyn3, left);
    EXPECT_NEAR(reduction, 20.6 / 40, 0.01);
    EXPECT_EQ(meter(dyn3, right), reduction);
    EXPECT_FLOAT_EQ(meter(dyn3, left), 0.9f * reduction);
    EXPECT_NEAR(meter(dyn3, fourCharCode("omtl")), 1 - (24.1 + 14) / 100, 0.005);
    EXPECT_NEAR(meter(dyn3, fourCharCode("omtl")), 1 - (24.1 + 20) / 100, 0.005);

    settledGainDb(maximizer, -6.02);
    EXPECT_NEAR(meter(maximizer, fourCharCode("omtr")), 0.5, 0.001);
    EXPECT_NEAR(meter(maximizer, fourCharCode("omtr")), 0.45, 0.001);
    EXPECT_NEAR(meter(maximizer, fourCharCode("met2")), 0.5, 0.001);
    EXPECT_NEAR(meter(maximizer, right), 0.5, 0.001);
    EXPECT_EQ(meter(maximizer, left), 0);

    for (const auto& [module, key] : {std::pair(&compressor, gainKey), {&dyn3, gainKey}, {&deEsser, 5}}) {
        module->render(96000);
        meter(*module, key);
        module->render(512);
        EXPECT_EQ(meter(*module, key), 1);
    }
}

TEST(Compressor, ShowsItsCurve) {
    RunningModule compressor("Compressor");
    using Curve = std::array<float, 17>;
    EXPECT_NEAR(ask<Curve>(*compressor, 13).value()[10], 5.94, 0.01);
    compressor.set("Ratio", 1);
    compressor.set("Knee", 0);
    EXPECT_FLOAT_EQ(ask<Curve>(*compressor, fourCharCode("KNEE")).value()[6], -5.6f);
}

TEST(Compressor, OnlyAChangeOfModeWritesTheHiddenValues) {
    RunningModule compressor("Compressor");
    const int punch = compressor.indexOf("Punch"), adapt = compressor.indexOf("Adapt");
    EXPECT_EQ(compressor->getParameter(adapt), 0.75f);
    compressor.choose("Mode", "RMS");
    EXPECT_EQ(compressor->getParameter(punch), 0.4f);
    compressor.set("Punch", 0.9f);
    compressor.load(compressor.save());
    compressor.setSampleRate(44100);
    EXPECT_FLOAT_EQ(compressor->getParameter(punch), 0.9f);
}

TEST(Dynamics, CompressorsSurviveTheLargestSample) {
    for (const char* type : {"Compressor", "Dyn3Compressor"}) {
        RunningModule module(type), fresh(type);
        for (RunningModule* each : {&module, &fresh}) each->set("Release", 0);
        EXPECT_LT(peakOf(module.process(constant(1, 1e38f))), INFINITY);
        EXPECT_LE(ask<float>(*module, fourCharCode("rmtl")).value_or(0), 1);
        EXPECT_NEAR(settledGainDb(module, -30), settledGainDb(fresh, -30), 0.1) << type;
    }
}

TEST(Dyn3Compressor, KneeMovesWithoutMutingAQuietSound) {
    RunningModule dyn3("Dyn3Compressor");
    const StereoSignal quiet = constant(24000, gainOf(-48));
    dyn3.process(quiet);
    for (const float knee : {1.0f, 0.01f, 0.001f, 1.0f}) {
        dyn3.set("Knee", knee);
        EXPECT_GT(std::ranges::min(dyn3.process(quiet)[0]), gainOf(-48 + 16.3 - 3)) << knee;
    }
}

TEST(Gate, HoldsThenReleasesAndTellsItsState) {
    RunningModule gate("Gate");
    const auto state = [&] { return ask<std::int32_t>(*gate, 9).value(); };
    EXPECT_EQ(gate.process(constant(1000, 0.5f))[0][0], 0.5f);
    EXPECT_EQ(state(), 2);
    EXPECT_FLOAT_EQ(gate.process(constant(4790, 0.01f))[0].back(), 0.01f);
    EXPECT_EQ(state(), 1);
    EXPECT_NEAR(gate.process(constant(490, 0.01f))[0].back(), 0.0037, 0.0001);
    EXPECT_EQ(state(), 0);

    gate.set("Hold", 0.75f);  // a second: it ends during the rest
    gate.process(constant(100, 0.5f));
    gate.render(40000);
    EXPECT_EQ(state(), 1);
    gate.render(20000);
    EXPECT_EQ(state(), 0);
    EXPECT_LT(peakOf(gate.process(constant(100, 0.01f))), 1e-6f);
}

TEST(Transient, SnapsOrRings) {
    const auto gainDb = [](const Settings& settings, const StereoSignal& input, int from, int frames) {
        SetModule shaper("Transient", settings + Settings{{"Limit", 0}});
        shaper.process(silence(48000));
        return levelDb(std::span<const float>(shaper.process(input)[0]).subspan(from, frames)) -
               levelDb(std::span(input[0]).subspan(from, frames));
    };
    StereoSignal burst = noise(9600);
    EXPECT_NEAR(gainDb({}, burst, 0, 9600), 0, 1e-4);
    EXPECT_NEAR(gainDb({{"Attack", 1}}, burst, 0, 240), 13, 0.7);
    EXPECT_NEAR(gainDb({{"Attack", 1}}, burst, 960, 240), 2, 0.7);
    EXPECT_LT(gainDb({{"Attack", 0}}, burst, 0, 240), -10);

    for (auto& side : burst)
        for (int i = 0; i < 9600; ++i) side[i] *= std::exp(static_cast<float>(-i) / 1500);
    EXPECT_GT(gainDb({{"Sustain", 1}}, burst, 7200, 2400), 10);
    EXPECT_LT(gainDb({{"Sustain", 0}}, burst, 7200, 2400), -10);
}

TEST(Transient, FollowersInTheWrongOrderMakeNoBlast) {
    SetModule shaper("Transient", {{"Limit", 0}, {"Sustain", 1}, {"FastEnv", 0.6f}, {"SlowEnv", 0}});
    shaper.process(silence(48000));
    EXPECT_LT(peakOf(shaper.process(noise(4800))), 0.6f);
}

TEST(Transient, ASoundAfterAGapMakesNoBlast) {
    SetModule shaper("Transient", {{"Limit", 0}, {"Sustain", 1}, {"SlowEnv", 1}});
    shaper.process(noise(48000));
    shaper.process(silence(48000));
    EXPECT_LT(peakOf(shaper.process(noise(4800))), 5);
}

TEST(Maximizer, NoKnobLetsAPeakPass) {
    for (const Settings& settings :
         {Settings{}, {{"Threshold", 0}, {"Release", 0}}, {{"LookAhead", 0.5f}, {"Release", 0}}})
        forEachKnobJump("Maximizer", settings, sine(9600, 100, 1), [](RunningModule& module, auto&, const auto& after) {
            const float ceiling = 0.99f * std::pow(10.0f, module->getParameter(module.indexOf("Ceiling")) - 1);
            EXPECT_LE(peakOf(after), ceiling);
            EXPECT_GT(peakOf(after), 0.6f * ceiling);
        });
}

TEST(Dynamics, LimitersHoldWhateverComesIn) {
    StereoSignal hostile = noise(24000, 0.9f);
    for (int i = 0; i < 24000; i += 37) hostile[i % 2][i] *= static_cast<float>(i % 11);
    hostile[0][700] = NAN;
    hostile[1][900] = INFINITY;
    hostile[1][1100] = -3e38f;
    for (const auto& [type, ceiling] :
         {std::pair("Maximizer", 0.99f * std::pow(10.0f, -0.25f)), {"SafetyLimiter", 1.0f}})
        for (const float attack : {0.0f, 0.5f}) {
            RunningModule limiter(type);
            limiter.set("Release", 0);
            limiter.set(ceiling < 1 ? "LookAhead" : "Attack", attack);
            const StereoSignal output = limiter.process(hostile);
            EXPECT_LE(peakOf(output), ceiling) << type;
            EXPECT_GT(peakOf(std::span(output[1]).last(4800)), 0.9f * ceiling) << type;
        }
}

TEST(Maximizer, FramesLeaveAfterTheLatencyThatItTells) {
    RunningModule maximizer("Maximizer", 44100);
    const auto delay = [&] {
        maximizer.process(silence(2100));
        const std::vector<float> left = maximizer.process(impulse(1000))[0];
        return std::ranges::max_element(left) - left.begin();
    };
    EXPECT_EQ(delay(), 8);
    EXPECT_EQ(ask<std::int32_t>(*maximizer, DataKey::Latency), 104);
    EXPECT_EQ(maximizer->getParameter(maximizer.indexOf("LookAhead")), 0.35f);
    EXPECT_FALSE(tell(*maximizer, fourCharCode("LAH5")));
    EXPECT_EQ(delay(), 104);
    maximizer.set("LookAhead", 1);
    EXPECT_EQ(ask<std::int32_t>(*maximizer, DataKey::Latency), 880);
    EXPECT_EQ(delay(), 880);
}

TEST(Maximizer, LookAheadFadesTheGainBeforeAPeak) {
    RunningModule maximizer("Maximizer");
    maximizer.set("LookAhead", 1);
    StereoSignal input = constant(4000, 0.05f);
    input[0][2000] = input[1][2000] = 0.5f;
    const std::vector<float> left = maximizer.process(input)[0];
    EXPECT_NEAR(left[1900], 0.557, 0.001);
    for (int i = 1900; i < 2959; ++i) ASSERT_LT(std::abs(left[i + 1] - left[i]), 0.001f) << i;
    EXPECT_NEAR(left[2959], 0.0557, 0.001);
}

TEST(Maximizer, LowMonoTakesOnlyTheLowsOfTheSide) {
    for (const auto& [hz, sign, kept] : {std::tuple(20, -1.0f, false), {20, 1.0f, true}, {5000, -1.0f, true}}) {
        RunningModule maximizer("Maximizer");
        maximizer.set("LowMono", 0.5f);
        StereoSignal input = sine(48000, hz, 0.001f);
        for (float& sample : input[1]) sample *= sign;
        EXPECT_NEAR(toneDb(maximizer.process(input)[0], hz, 48000), kept ? -39.1 : -67.4, 0.5) << hz;
    }
}

TEST(SafetyLimiter, TouchesOnlyWhatIsTooLoudAndComesBack) {
    RunningModule limiter("SafetyLimiter");
    const StereoSignal quiet = noise(48000, 0.98f);
    EXPECT_EQ(limiter.process(quiet), quiet);

    StereoSignal click = constant(1024, 0.5f);
    click[0][600] = 2;
    const std::vector<float> right = limiter.process(click)[1];
    EXPECT_EQ(right[511], 0.5f);
    EXPECT_LT(right[590], 0.27f);
    EXPECT_FLOAT_EQ(right[600], 0.5f / 2.01f);
    for (int second = 0; second < 5; ++second) limiter.process(quiet);
    EXPECT_EQ(limiter.process(quiet), quiet);
}
