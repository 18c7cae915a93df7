#include <gtest/gtest.h>

#include <cmath>

#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

namespace {

// One channel, sample by sample and branch by branch, at settled settings.
struct PlainPath {
    float rate, preShape = 0.5f, gain, bias, foldAmount = 0, outputGain, highCut = 1.5f;
    float s1 = 0, s2 = 0, slew = 0, last = 0, dc, lowPass = 0, sign = 1, clipLast;

    PlainPath(float rate, float drive, float headroom, float bias, float mode)
        : rate(rate),
          gain(std::exp(6.9f * drive * drive - 2.3f * (headroom - 1))),
          bias(0.00000001f - 0.25f * bias),
          foldAmount(220 * mode),
          outputGain(std::exp(2.3f * (headroom - 1)) * 2 + 0.00001f) {
        clipLast = this->bias;
        dc = fold(this->bias);
    }
    float fold(float y) const {
        y = y + (0.5f * y * y - 0.1f) * y * y * y * foldAmount;
        return y + 0.006f * y * foldAmount;
    }
    float clip(float x) {
        constexpr float level = 0.25f;
        if (!(sign * x >= 0)) {
            sign = -sign;
            clipLast = clipLast > level ? -level : -clipLast;
        }
        const float u = sign * x, p = clipLast;
        clipLast = u;
        float y;
        if (u >= level && p >= level)
            y = level;
        else if (u >= level)
            y = level + (p - level) * 0.5f * (level - p) / (u - p);
        else if (p >= level)
            y = level + (u - level) * 0.5f * (level - u) / (p - u);
        else
            y = (p + u) * 0.5f;
        return sign * y;
    }
    float process(float x) {
        const float w = 600 / rate, c = w * (6.2831855f + 17.7f * (w * w - w));
        const float n = x - s1 + 0.00000001f;
        s1 = s1 + (n - s2) * c;
        s2 = s2 + c * s1;
        float p = ((s1 + s2 - n) * preShape - 0.5f * s2 + n) * gain + bias;
        slew = slew + (std::abs(p - last) * (rate * 0.00013f) + 0.5f - slew) * (300 / rate);
        last = p;
        if (slew > 1) p = p / slew;
        const float y = fold(clip(p));
        dc = dc + (y - dc) * (100 / rate);
        lowPass = lowPass + ((y - dc) * outputGain - lowPass) * highCut;
        return lowPass;
    }
};

TEST(Distortion, EqualsThePlainPathForEachChannel) {
    const struct {
        float drive, headroom, bias, mode;
        bool stereo;
    } cases[] = {
        {0.5f, 0.5f, 0, 0, false}, {1, 0, 0.7f, 0, true}, {0.8f, 1, 1, 1, true}, {0.6f, 0.5f, 0.2f, 0.5f, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.drive);
        RunningModule distortion("Distortion", 44100);
        distortion.set("Drive", c.drive);
        distortion.set("Headroom", c.headroom);
        distortion.set("Bias", c.bias);
        distortion.set("Mode", c.mode);
        distortion.set("Stereo", c.stereo);
        distortion->prepare(nullptr);
        const StereoSignal in = noise(8000), out = distortion.process(in);
        PlainPath left(44100, c.drive, c.headroom, c.bias, c.mode), right = left;
        float worst = 0;
        for (std::size_t i = 0; i < in[0].size(); ++i) {
            const float sum = (in[0][i] + in[1][i]) * 0.5f;
            const float expectedLeft = left.process(c.stereo ? in[0][i] : sum);
            const float expectedRight = c.stereo ? right.process(in[1][i]) : expectedLeft;
            worst = std::max({worst, std::abs(out[0][i] - expectedLeft), std::abs(out[1][i] - expectedRight)});
        }
        EXPECT_LT(worst, 1e-6f);
    }
}

TEST(Distortion, StartsWithoutAStepAndKeepsTheDryChannels) {
    RunningModule distortion("Distortion");
    distortion.set("Bias", 1);
    distortion.set("Mode", 1);
    distortion->prepare(nullptr);
    EXPECT_LT(levelDb(distortion.process({std::vector<float>(4800), std::vector<float>(4800)})[0]), -120);

    distortion.set("Mix", 0);
    distortion->prepare(nullptr);
    const StereoSignal in = noise(512);
    EXPECT_EQ(distortion.process(in), in);
}

}  // namespace
