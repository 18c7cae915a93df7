#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "engine/dsp/Glide.h"
#include "engine/dsp/TunedFilterPair.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/onePole.h"
#include "tests/support/signals.h"

namespace {

TEST(Glide, ArrivesWithoutPassingItsTarget) {
    Glide glide;
    glide.target = 1;
    int blocks = 0;
    for (; glide.start(1.0f / 64); ++blocks) {
        for (int i = 0; i < 48; ++i) glide.next();
        ASSERT_LE(glide.current, 1);
    }
    EXPECT_EQ(glide.current, 1);
    EXPECT_LT(blocks, 10);
}

TEST(NoteValues, GrowAlongTheirLists) {
    for (const NoteValues* notes : {&lfoNoteValues, &delayNoteValues, &longDelayNoteValues}) {
        ASSERT_EQ(notes->values.size(), notes->type.valueNames().size());
        for (std::size_t i = 1; i < notes->values.size(); ++i) EXPECT_LT(notes->values[i - 1], notes->values[i]);
    }
    EXPECT_EQ(lfoNoteValues.at(lfoNoteValues.type.valueFromText("4", 0)), 1);
    EXPECT_EQ(delayNoteValues.at(0.44f), 1.5f);  // a dotted eighth
    EXPECT_EQ(longDelayNoteValues.at(5), 8);
}

TEST(OnePole, HasItsCornerWhereItWasSet) {
    EXPECT_NEAR(onePoleCoefficient(600.0 / 44100), 1 - std::exp(-2 * std::numbers::pi * 600 / 44100), 1e-3);
    const BilinearOnePole filter = bilinearOnePole(0.5f);
    EXPECT_NEAR(filter.feedback, 0, 1e-6f);
    EXPECT_NEAR(filter.lowPassGain, 0.5f, 1e-6f);
}

TEST(TunedFilterPair, SplitsAtItsPosition) {
    const auto split = [](double hz, bool low) {
        TunedFilterPair pair;
        pair.setPosition(0.25f);  // 6 kHz
        std::vector<float> out(24000);
        for (int i = -4800; i < 24000; ++i) {
            const float band = pair.process(static_cast<float>(std::sin(2 * std::numbers::pi * hz * i / 48000)));
            if (i >= 0) out[i] = low ? band : pair.highBand();
        }
        return toneDb(out, hz, 48000);
    };
    EXPECT_NEAR(split(200, true), 0, 0.01);
    EXPECT_NEAR(split(6000, true), -3.01, 0.05);
    EXPECT_NEAR(split(6000, false), -3.01, 0.05);
    EXPECT_LT(split(12000, true), -40);
    EXPECT_LT(split(2000, false), -40);
    EXPECT_NEAR(split(20000, false), 0, 0.01);
}

}  // namespace
