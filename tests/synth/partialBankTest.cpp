#include "synth/PartialBank.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>

namespace {

using namespace Zov::Spectral;

class PartialBankTest : public testing::TestWithParam<PartialBank::Width> {
protected:
    void SetUp() override {
        if (GetParam() > PartialBank::bestWidth()) GTEST_SKIP() << "not on this processor";
        PartialBank::useWidth(GetParam());
    }
    void TearDown() override { PartialBank::useWidth(PartialBank::bestWidth()); }

    std::unique_ptr<PartialBank> bank = std::make_unique<PartialBank>();
    PartialBank::Array ratios{}, levels{};
    float left[PartialBank::runFrames], right[PartialBank::runFrames];
};

// Frequencies on both sides of the quarter turn, where the recurrence changes its form.
TEST_P(PartialBankTest, StaysOnTheExactSineForASecond) {
    for (const double frequency : {0.0005, 0.01, 0.1, 0.2499, 0.2501, 0.3, 0.44}) {
        *bank = PartialBank();
        ratios.fill(1);
        levels.fill(0);
        levels[3] = 1;
        bank->setFrequencies(ratios, frequency);
        bank->setLevels(levels, levels, 1);
        double worst = 0;
        for (int run = 0, frame = 0; run < 1379; ++run) {
            if (run == 1) bank->setLevels(levels, levels, 1);  // the first run fades in
            std::fill_n(left, PartialBank::runFrames, 0.0f);
            std::fill_n(right, PartialBank::runFrames, 0.0f);
            bank->render(left, right);
            for (int i = 0; i < PartialBank::runFrames; ++i, ++frame)
                if (run > 0)
                    worst = std::max(
                        worst, std::abs(left[i] - std::sin(2 * std::numbers::pi * std::fmod(frequency * frame, 1.0))));
        }
        EXPECT_LT(20 * std::log10(worst), -100) << frequency;
    }
}

// Against a plain sum of sines: gains glide in straight lines, sides are apart, groups may be silent.
TEST_P(PartialBankTest, SumsAllPartialsWithGlidingLevels) {
    const double fundamental = 0.0007;
    PartialBank::Array otherSide{};
    for (int i = 0; i < PartialBank::capacity; ++i) {
        ratios[i] = static_cast<float>(i + 1);
        bank->setPhase(i, static_cast<float>(i % 7) / 7);
        levels[i] = i % 40 < 20 ? 1.0f / static_cast<float>(i + 1) : 0.0f;
        otherSide[i] = levels[i] / 2;
    }
    bank->setFrequencies(ratios, fundamental);
    bank->setLevels(levels, otherSide, 2);
    for (int run = 0; run < 2; ++run) {
        std::fill_n(left, PartialBank::runFrames, 0.0f);
        std::fill_n(right, PartialBank::runFrames, 0.0f);
        bank->render(left, right);
        for (int i = 0; i < PartialBank::runFrames; ++i) {
            const int frame = run * PartialBank::runFrames + i;
            double sum = 0;
            for (int p = 0; p < PartialBank::capacity; ++p)
                sum += levels[p] * frame / 64.0 *
                       std::sin(2 * std::numbers::pi * (fundamental * (p + 1) * frame + (p % 7) / 7.0));
            EXPECT_NEAR(left[i], sum, 1e-5);
            EXPECT_NEAR(right[i], sum / 2, 1e-5);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Widths, PartialBankTest,
                         testing::Values(PartialBank::Width::Plain, PartialBank::Width::Avx2,
                                         PartialBank::Width::Avx512));

}  // namespace
