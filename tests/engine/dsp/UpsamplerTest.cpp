#include "engine/dsp/Upsampler.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "tests/support/signals.h"

namespace {

using Signal = std::vector<float>;

Signal sine(double turnsPerFrame, int frames) {
    Signal signal(frames);
    for (int i = 0; i < frames; ++i) signal[i] = static_cast<float>(std::sin(2 * std::numbers::pi * turnsPerFrame * i));
    return signal;
}

// Of the second half, in which the frequency has whole turns.
double amplitudeAt(const Signal& signal, double turnsPerFrame) {
    return std::pow(10, toneDb(std::span(signal).last(signal.size() / 2), turnsPerFrame, 1) / 20);
}

std::array<Signal, 2> raise(Upsampler& upsampler, const Signal& left, const Signal& right, int block) {
    const int frames = static_cast<int>(left.size()) * upsampler.factor();
    std::array<Signal, 2> out = {Signal(frames), Signal(frames)};
    for (int done = 0, read = 0; done < frames; done += block) {
        const int part = std::min(block, frames - done), needed = upsampler.inputFor(part);
        upsampler.add(left.data() + read, right.data() + read, &out[0][done], &out[1][done], part);
        read += needed;
    }
    return out;
}

TEST(Upsampler, KeepsLevelsAndLeavesNoImages) {
    constexpr double frequencies[] = {0.01, 0.45};  // left and right
    for (const auto& [rate, factor] : {std::pair{64000, 1}, {88200, 2}, {192000, 4}, {768000, 8}}) {
        Upsampler upsampler(static_cast<float>(rate), 44100);
        ASSERT_EQ(upsampler.factor(), factor);
        const auto out = raise(upsampler, sine(frequencies[0], 2000), sine(frequencies[1], 2000), 7);
        for (int side = 0; side < 2; ++side) {
            EXPECT_NEAR(amplitudeAt(out[side], frequencies[side] / factor), 1, 1e-5) << rate;
            for (int image = 1; image < factor; ++image)
                EXPECT_LT(amplitudeAt(out[side], (image + frequencies[side]) / factor), 5.6e-7) << rate;
        }
    }
}

TEST(Upsampler, RingsOutIntoExactSilence) {
    Upsampler upsampler(96000, 44100);
    raise(upsampler, Signal(500), sine(0.45, 500), 64);
    float last = 1;
    for (int frames = 0; upsampler.ringing(); ++frames) {
        ASSERT_LT(frames, 1000);
        if (const float value = raise(upsampler, {0}, {0}, 2)[1][1]; value != 0) last = value;
    }
    EXPECT_LT(std::abs(last), 1e-6f);
    EXPECT_EQ(raise(upsampler, Signal(8), Signal(8), 16)[1], Signal(16));
}

}  // namespace
