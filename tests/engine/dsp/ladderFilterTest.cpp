#include "engine/dsp/LadderFilter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "tests/support/signals.h"

namespace {

constexpr float cutoff = 2 * std::numbers::pi_v<float> * 1000 / 48000;

TEST(LadderFilter, RingsOnAtItsCutoff) {
    LadderFilter<float> filter;
    filter.setCoefficients(cutoff, 1);
    filter.process(1);
    std::vector<float> ringing(96000);
    for (float& value : ringing) value = filter.process(0);
    const auto late = std::span(ringing).subspan(48000);
    EXPECT_GT(levelDb(late), -40);
    EXPECT_NEAR(fundamentalOf(late, 48000), 1000, 1);
}

TEST(LadderFilter, FiltersEachLaneByItself) {
    LadderFilter<Lanes> filter;
    filter.setCoefficients(cutoff, 0);
    std::vector<float> sine(9600);
    Lanes last{};
    for (int i = -960; i < 9600; ++i) {
        last = filter.process(Lanes{std::sin(cutoff * static_cast<float>(i)), 0.5f, 0, 0});
        if (i >= 0) sine[i] = last[0];
    }
    EXPECT_NEAR(toneDb(sine, 1000, 48000), -10.9, 0.05);
    EXPECT_NEAR(last[1], 0.5f, 1e-5f);
}

}  // namespace
