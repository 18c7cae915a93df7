#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "tests/engine/modules/rig/SetModule.h"
#include "tests/support/signals.h"

using namespace Zov::N4;
using namespace zovPlugin;

namespace {

enum { L, R, Ls, Rs, C, Lfe };
using Outputs = std::array<float, 6>;

// What each output has after so many frames of a constant 1 at one input.
Outputs outputsFor(RunningModule& module, int input, int frames = 100) {
    SurroundSignal signal;
    signal[input].assign(frames, 1);
    signal = module.processAll(signal);
    Outputs outputs;
    for (int channel = 0; channel < 6; ++channel) outputs[channel] = signal[channel].back();
    return outputs;
}

void expectOutputs(const Outputs& got, const Outputs& expected, float tolerance = 1e-3f) {
    for (int channel = 0; channel < 6; ++channel) EXPECT_NEAR(got[channel], expected[channel], tolerance) << channel;
}

struct Route {
    const char* type;
    Settings settings;
    int input;
    Outputs expected;
};

}  // namespace

TEST(Surround, InputsReachTheirOutputs) {
    const Route routes[] = {
        {"SurroundPan", {}, Rs, {0, 0, 0, 1, 0, 0}},
        {"SurroundPan", {}, Lfe, {0, 0, 0, 0, 0, 1}},
        {"SurroundPan", {{"Rotate", 0.6f}}, L, {0, 0, 0, 0, 1, 0}},
        {"SurroundPan", {{"Rotate", 0.6f}}, R, {0, 0, 0, 1, 0, 0}},
        {"SurroundPan", {{"Rotate", 0.6f}}, Ls, {1, 0, 0, 0, 0, 0}},
        {"SurroundPan", {{"Rotate", 0.45f}}, Ls, {0, 0, 0.708f, 0.708f, 0, 0}},
        {"SurroundPan", {{"MasterDivergence", 0}}, C, {0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0}},
        {"SurroundPan", {{"LRCmix", 0}}, R, {0, 0, 0, 0, 0.5f, 0}},
        {"SurroundPan", {{"FrontDivergence", 0}}, L, {0.333f, 0.333f, 0, 0, 0.333f, 0}},
        {"SurroundPan", {{"RearDivergence", 0.5f}}, Ls, {0, 0, 0.75f, 0.25f, 0, 0}},
        {"SurroundPan", {{"FrontRearDivergence", 0}}, Rs, {0, 0.5f, 0, 0.5f, 0, 0}},
        {"SurroundPan", {{"Center", 0}}, C, {0.709f, 0.709f, 0, 0, 0, 0}},
        {"SurroundPan", {{"RearOrder", 1}}, Ls, {0, 0, 0, 1, 0, 0}},
        {"SurroundPan", {{"LFELevel", 1}}, R, {0, 1, 0, 0, 0, 2}},
        {"StereoSurroundPan", {{"Divergence", 0}, {"LFELevel", 0.5f}}, L, {0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f}},
        {"StereoSurroundPan", {{"Rotate", 0.7f}, {"RearOrder", 1}}, Ls, {0, 0, 1, 0, 0, 0}},
        {"SurroundDownmix", {}, C, {0.501f, 0.501f, 0, 0, 0, 0}},
        {"SurroundDownmix", {}, Lfe, {0.0999f, 0.0999f, 0, 0, 0, 0}},
        {"SurroundDownmix", {{"LevelRs", 0.5f}, {"Output", 1}}, Rs, {0, 2.5f, 0, 0, 0, 0}},
        {"SurroundDownmix", {{"WidthLR", 1}}, L, {1.5f, -0.5f, 0, 0, 0, 0}},
        {"SurroundDownmix", {{"WidthLsRs", 0}, {"DownmixLsRs", 0}}, Ls, {0, 0, 0.5f, 0.5f, 0, 0}},
        {"ChannelRouter", {{"OutL", 2 / 6.f}, {"OutR", 1 / 6.f}}, L, {0, 1, 0, 0, 0, 0}},
        {"ChannelRouter", {{"OutL", 2 / 6.f}, {"OutR", 1 / 6.f}}, R, {1, 0, 0, 0, 0, 0}},
        {"ChannelRouter", {{"OutL", 0}, {"OutC", 1 / 6.f}, {"OutRs", 1 / 6.f}}, L, {0, 0, 0, 1, 1, 0}},
        {"StereoPanTrim", {{"PanL", 0.25f}, {"PhaseLL", 1}}, L, {-0.75f, 0.25f, 0, 0, 0, 0}},
        {"StereoPanTrim", {{"PanR", 0.5f}, {"LevelR", 1}, {"PhaseRL", 1}}, R, {-2, 2, 0, 0, 0, 0}},
    };
    for (const Route& route : routes) {
        SCOPED_TRACE(std::string(route.type) + ", case " + std::to_string(&route - routes));
        RunningModule module(route.type, 48000, 512, 6);
        setAll(module, route.settings);
        expectOutputs(outputsFor(module, route.input), route.expected);
    }
}

// The pan law written out speaker by speaker, in percent.
TEST(Surround, StereoPairFollowsThePlainLaw) {
    const auto bell = [](double y) { return y >= 1 ? 0 : y * (0.225 * y - 1.225) + 1; };
    const auto pan = [&](double x, double gain) {
        std::array<double, 5> out{};
        x = 5 * (x - std::floor(x));
        const double t = x - std::floor(x);
        out[static_cast<int>(x) % 5] = bell(t * t) * gain;
        out[(static_cast<int>(x) + 1) % 5] = bell((t - 1) * (t - 1)) * gain;
        return out;
    };
    std::minstd_rand random;
    for (int round = 0; round < 50; ++round) {
        RunningModule module("StereoSurroundPan");
        const auto set = [&](const char* key) {
            const float value = static_cast<float>(random() % 101) / 100;
            module.set(key, value);
            return static_cast<double>(value);
        };
        const double width = 100 * set("InputWidth"), place = 200 * set("LeftRight") - 100, z = set("FrontRear");
        const double n = 1 - set("Center"), d = set("Divergence"), turn = 2 * set("Rotate") - 1;
        const bool exchanged = set("RearOrder") >= 0.5;

        const double s = 50 * std::abs(std::min(width + std::abs(place), 100.0) / 100 - 1);
        const double dL = std::min(s + std::max(place, 0.0), 100.0), dR = std::min(s + std::max(-place, 0.0), 100.0);
        const double a = std::pow(501, std::max(1 - (dL + dR) / 100, 0.0)), c = std::pow(501, width / 100);
        const double b = std::pow(501, 1 - (std::clamp(dL + dR, 50.0, 100.0) - 50) * 0.02),
                     level = (a - 1) / 1000 + 0.5;
        const double front =
            std::clamp((c + b - 2) * 0.00025 + (c - 1) * (b - 1) * 5e-7 + 0.125 + level / 2, 0.5, 1.0) *
            bell((1 - z) * (1 - z));
        const double rear = bell(z * z) * level, centre = bell(n * n),
                     sides = bell((1 - 0.5008 * n) * (1 - 0.5008 * n));
        const auto outputs = [&](double l, double mid, double r, double ls, double rs) {
            const auto gain = [&](double x) { return static_cast<float>(d * x + (1 - d) / 2); };
            return Outputs{gain(l + mid * sides), gain(r + mid * sides), gain(exchanged ? rs : ls),
                           gain(exchanged ? ls : rs), gain(mid * centre)};
        };
        const auto lf = pan(turn + 0.004 * dL, front), lr = pan(turn - 0.002 * dL, rear);
        const auto rf = pan(turn - 0.004 * dR, front), rr = pan(turn + 0.002 * dR, rear);
        expectOutputs(outputsFor(module, L),
                      outputs(lf[0] + lr[1], lf[1] + lr[2], lf[2] + lr[3], lf[4] + lr[0], lf[3] + lr[4]));
        expectOutputs(outputsFor(module, R),
                      outputs(rf[3] + rr[2], rf[4] + rr[3], rf[0] + rr[4], rf[2] + rr[1], rf[1] + rr[0]));
    }
}

TEST(Surround, PannersCarryASoundAroundAndKeepTurningAtRest) {
    for (const std::string type : {"SurroundPan", "StereoSurroundPan"})
        for (const auto& [direction, way] :
             {std::pair("Right", std::array{C, R, Rs, Ls, L}), {"Left", {Ls, Rs, R, C, L}}}) {
            SCOPED_TRACE(type + " " + direction);
            RunningModule module(type);
            if (type == "StereoSurroundPan")
                for (const char* key : {"InputWidth", "FrontRear"}) module.set(key, 1);
            module.choose("Auto", direction);
            for (const int speaker : way) {
                Outputs expected{};
                expected[speaker] = 1;
                expectOutputs(outputsFor(module, L, 9600), expected, 0.01f);
                EXPECT_EQ(module.flags & widthBits, widthFlags(6));
                module.render(48000);  // a whole turn
                EXPECT_TRUE(module.isSilent());
            }
        }
}

TEST(Surround, SyncedPannerStandsHalfATurnAwayAtEachCycleOfTheSong) {
    RunningModule module("SurroundPan"), other("SurroundPan");
    module.choose("Auto", "Right");
    module.set("Sync", 1);
    module.choose("Rate", "4/4");
    EXPECT_EQ(other->getParameterInfo(11)->type->getUnitText(0.5f), "Hz");
    module.jumpTo(-8.1);
    expectOutputs(outputsFor(module, L, 2400), {0, 0.708f, 0, 0.708f, 0, 0}, 0.01f);
    expectOutputs(outputsFor(module, L, 9600), {0, 0, 0, 1, 0, 0}, 0.01f);
}

TEST(Surround, WidthFollowsWhatIsLeft) {
    RunningModule router("ChannelRouter");
    router.choose("OutC", "Left");
    router.process(noise(64));
    EXPECT_EQ(router.flags & widthBits, ProcessFlags::Centre);

    RunningModule downmix("SurroundDownmix", 48000, 512, 8), panner("SurroundPan", 48000, 512, 8);
    downmix.set("DownmixC", 0);
    downmix.process(noise(64));
    EXPECT_EQ(downmix.flags & widthBits, ProcessFlags::Centre | ProcessFlags::ExtraSides);
    panner.process(noise(64));
    EXPECT_EQ(panner.flags & widthBits, widthBits);
}

TEST(Surround, TesterNamesTheChannelsOneByOne) {
    RunningModule tester("SurroundTester", 8000, 80, 8);
    for (int step = 0; step < 10; ++step) {
        SurroundSignal signal;
        signal[0].resize(8000);
        signal = tester.processAll(signal);
        for (int channel = 0; channel < 8; ++channel) {
            if (channel == step % 9)
                EXPECT_NEAR(toneDb(signal[channel], 250 * (channel + 1), 8000), -18, 0.3) << step;
            else
                EXPECT_EQ(peakOf(signal[channel]), 0) << step << " " << channel;
        }
    }
}

TEST(Surround, ChannelsThatALaterPartDropsDoNotPileUp) {
    RunningModule patch(
        "<N4Part Type='SurroundTester'/><N4Part Type='ChannelRouter'><OutLs>0</OutLs><OutRs>0</OutRs>"
        "<OutC>0</OutC><OutLFE>0</OutLFE></N4Part>",
        8000, 80);
    patch.render(7 * 8000, 80);
    EXPECT_NEAR(peakOf(std::span<const float>(patch.instance->context().outputs->main()[6], 80)), 0.125, 0.01);
}
