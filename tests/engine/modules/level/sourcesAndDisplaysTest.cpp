#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "engine/core/patchParameters.h"
#include "framework/keyedData.h"
#include "platform/os/system.h"
#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

using namespace Zov::N4;

namespace {

struct Host {
    explicit Host(const std::string& parts)
        : patch(instance.createPatch(*parseXml("<N4Patch>" + parts + "</N4Patch>"))) {}

    StereoSignal process(StereoSignal signal) {  // in place
        float* const channels[] = {signal[0].data(), signal[1].data()};
        int flags = zovPlugin::ProcessFlags::ClearOutputs;
        instance.process(channels, channels, static_cast<int>(signal[0].size()), flags, 0);
        return signal;
    }

    kxStreamInfo stream;  // 44.1 kHz
    N4Instance instance{nullptr, nullptr, &stream};
    N4Patch* patch;
};

bool trace(RunningModule& scope, std::span<std::int16_t> points, std::int32_t count) {
    const struct {
        std::int32_t count, reserved;
        std::int16_t* points;
    } request{count, 0, points.data()};
    return tell(*scope, 0, request);
}

}  // namespace

TEST(AudioInput, BringsTheHostsSoundInWithoutDcOrWhatIsNoNumber) {
    Host host("<N4Part Type='AudioInput'><Level>1</Level></N4Part><N4Part Type='StereoWidth'/>");
    StereoSignal input = sine(44100, 1000, 0.1f, 44100);
    for (float& sample : input[1]) sample = 0.1f;
    input[0][100] = NAN;
    input[1][5000] = INFINITY;
    const StereoSignal output = host.process(input);
    EXPECT_NEAR(toneDb(output[0], 1000, 44100), -8, 0.1);
    EXPECT_NEAR(output[1][353], 0.4 / std::exp(1), 0.002);  // after 8 ms
    EXPECT_NEAR(output[1].back(), 0, 1e-4);
    EXPECT_NEAR(host.process(silence(1000))[1][353], -0.4 / std::exp(1), 0.002);  // the filter runs out
}

TEST(AudioInput, MeterIsAnnouncedWhenPolled) {
    struct Editor : kxObserver {
        void notify(kxDSP*, int kind, int index, float, const void*, int) override {
            notices += kind == DataChanged && index == 2;
        }
        int notices = 0;
    } editor;
    Host host("<N4Part Type='AudioInput'/>");
    kxDSP& input = *host.patch->part(0);
    kxDSPProxy proxy(&input, &editor);
    proxy.attach();
    host.process(sine(480, 1000, 0.01f));
    EXPECT_EQ(editor.notices, 0);
    for (int read = 0; read < 2; ++read) {
        host.instance.pollObserver();
        EXPECT_EQ(editor.notices, 1);
        EXPECT_NEAR(ask<float>(input, 2).value(), 0.309, 0.001);
    }
}

TEST(TuningReference, SoundsItsNoteUntilThePatchIsDisabled) {
    RunningModule reference("TuningReference");
    reference.set("On", 1);
    EXPECT_LT(peakOf(reference.render(10)), 0.001f);  // it fades in
    reference.render(24000);
    EXPECT_NEAR(toneDb(reference.render(48000)[1], 440, 48000), -18, 0.1);

    reference.choose("Reference", "415");
    reference.set("Note", 105 / 127.f);
    const std::vector<float> high = reference.render(48000)[0];
    EXPECT_NEAR(toneDb(high, 3320, 48000), -18, 0.1);
    EXPECT_LT(toneDb(high, 6640, 48000), -100);

    reference.patch->setParameter(PatchParameter::Disabled, 1);
    EXPECT_LT(reference.ringOut(48000)[0].size(), 30000u);
    EXPECT_EQ(reference->getParameter(reference.indexOf("On")), 0);
}

TEST(Vinyl, CracklesWhileMusicPlaysAndThenRests) {
    RunningModule vinyl("Vinyl");
    EXPECT_LT(peakOf(vinyl.process(silence(24000))), 1e-6f);
    const StereoSignal music = noise(48000);
    StereoSignal added = vinyl.process(music);
    for (int i = 0; i < 48000; ++i) added[0][i] -= music[0][i];
    EXPECT_NEAR(levelDb(added[0]), -50, 5);
    EXPECT_GT(20 * std::log10(peakOf(added[0])), levelDb(added[0]) + 20);
    EXPECT_NEAR(vinyl.ringOut(480000)[0].size() / 48000.0, 3.5, 0.05);

    vinyl.set("Hold", 1);
    vinyl.set("Release", 1);
    vinyl.process(music);
    vinyl.patch->setParameter(PatchParameter::Disabled, 1);
    EXPECT_NEAR(vinyl.ringOut(480000)[0].size() / 48000.0, 2.07, 0.05);
}

TEST(Vinyl, DriveAddsEvenOvertonesOfOppositeSignWhenWide) {
    for (const float wide : {0.0f, 1.0f}) {
        RunningModule vinyl("Vinyl");
        vinyl.set("Noise", 0);
        vinyl.set("Drive", 0.25f);
        vinyl.set("Saturation", 1);
        vinyl.set("Freq", 0);
        vinyl.set("Wide", wide);
        StereoSignal output = vinyl.process(sine(24000, 1000, 0.1f));
        EXPECT_NEAR(toneDb(output[0], 2000, 48000), 20 * std::log10(0.085 * 4 / (3 * M_PI)), 0.1);
        for (int i = 0; i < 24000; ++i) output[0][i] += output[1][i];
        EXPECT_EQ(toneDb(output[0], 2000, 48000) < -100, wide == 1);
    }
}

TEST(ChordDisplay, PrintsTheChordAndLeavesTheSoundAlone) {
    static std::string lines;
    const auto outer = std::exchange(Os::debugOut, [](const char* line) { lines += line; });
    for (const auto& [root, third, name] : {std::tuple(48, 4, " C\n"), {48, 3, " Cm\n"}, {54, 3, " F#m\n"}}) {
        StereoSignal chord = silence(24000);
        for (const int note : {root, root + third, root + 7})
            for (int partial = 1; partial <= 4; ++partial) {
                const auto tone = sine(24000, partial * 440 * std::exp2((note - 69) / 12.0), 0.1f / partial)[0];
                for (int i = 0; i < 24000; ++i) chord[note % 2][i] += tone[i];
            }
        RunningModule display("ChordDisplay");
        lines.clear();
        display.render(24576);
        EXPECT_TRUE(display.isSilent());
        EXPECT_EQ(display.process(chord), chord);
        display.poll();
        EXPECT_EQ(std::ranges::count(lines, '\n'), 3) << lines;
        EXPECT_TRUE(lines.ends_with(name)) << lines;
    }
    Os::debugOut = outer;
}

TEST(Oscilloscope, DrawsTwentyMillisecondsUpToARisingCrossing) {
    RunningModule scope("Oscilloscope");
    std::array<std::int16_t, 400> points;
    for (const auto& [level, height] : {std::pair(0.0f, 0), {0.025f, 22932}, {0.25f, 32760}, {2.0f, 32760}}) {
        scope.process(sine(12345, 50, level));
        ASSERT_TRUE(trace(scope, points, 200));
        for (int point = 0; point < 200; ++point) {
            const double expected = height * std::sin(2 * M_PI * (point + 0.5) / 200);
            ASSERT_NEAR(points[2 * point + 1], expected, 0.03 * height) << point;
            ASSERT_LE(points[2 * point], points[2 * point + 1]);
        }
    }
    EXPECT_TRUE(trace(scope, {}, 0));
    for (const int refused : {-1, 1001}) EXPECT_FALSE(trace(scope, points, refused));
    EXPECT_FALSE(trace(scope, {}, 1));
}

TEST(Oscilloscope, ThreadsDrawWhileItListens) {
    RunningModule scope("Oscilloscope");
    std::jthread audio([&] { scope.process(noise(100000)); });
    std::array<std::int16_t, 2000> points;
    for (int i = 0; i < 50; ++i) EXPECT_TRUE(trace(scope, points, 1000));
}
