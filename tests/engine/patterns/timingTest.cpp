#include <gtest/gtest.h>

#include <cmath>

#include "engine/patterns/PhraseClock.h"
#include "engine/patterns/groove.h"
#include "engine/patterns/phraseLists.h"

using namespace Zov::N4;

TEST(PhraseClock, StartsInStepWithTheSong) {
    const struct {
        Sync sync;
        double song, speed, loopStart, loopLength;
        std::optional<double> goesOnFrom;
        double expected;
    } cases[] = {
        {Sync::Bar, 13, 1, 0, 8, {}, 5},
        {Sync::Bar, 7, 1, 0, 2, {}, 3},  // a loop shorter than the bar counts bars
        {Sync::Bar, 1.5, 2, 0, 8, 0.5, 3},
        {Sync::Bar, -1, 1, 0, 8, {}, 7},
        {Sync::Bar, 7.99, 1, 4, 8, {}, 3.99},  // a key that is a little early waits
        {Sync::Beat, 0, 1, 4, 8, {}, 4},
        {Sync::Beat, 9, 1, 0, 16, 14.5, 13},
        {Sync::Beat, 8, 1, 0, 16, 12 - 1e-12, 12},
        {Sync::Sixteenth, 0, 1, 4, 4, {}, 4},
        {Sync::Sixteenth, 2.25, 1, 0, 8, 6.75, 6.25},
        {Sync::Off, 2.25, 1, 4, 4, {}, 4},
        {Sync::Off, 2.25, 1, 4, 4, 6.75, 6.75},
    };
    for (const auto& c : cases) {
        kxStreamInfo stream;
        stream.setPosition(c.song + 3);
        stream.setPositionOffset(3);
        PhraseClock clock;
        clock.update(stream, c.speed);
        EXPECT_NEAR(clock.start(c.sync, !c.goesOnFrom, false, c.goesOnFrom.value_or(0), c.loopStart, c.loopLength),
                    c.expected, 1e-9)
            << "case " << &c - cases;
    }
}

TEST(PhraseClock, FoldsAnyBar) {
    for (const auto& [bar, folded] : {std::pair(3.0, 3.0), {12, 6}, {0.75, 3}, {0, 4}, {INFINITY, 4}, {NAN, 4}}) {
        kxStreamInfo stream;
        stream.setQuarterNotesPerBar(bar);
        EXPECT_EQ(barLengthOf(stream), folded);
    }
}

TEST(Groove, ShiftsByModeAlsoBeforeTheBar) {
    SharedGrooveTable master;
    master[15] = 0.1f;
    const struct {
        GrooveMode mode;
        double position, bar, expected;
    } cases[] = {
        {GrooveMode::Swing16, 0.25, 4, 0.25 / 3}, {GrooveMode::Swing16, 0.375, 4, 0.125 / 3},
        {GrooveMode::Swing16, 1, 4, 0},           {GrooveMode::Swing4, -1, 4, 1.0 / 3},
        {GrooveMode::LaidBack, 0.5, 4, 0.03},     {GrooveMode::Ahead, 0.125, 4, 0.075},
        {GrooveMode::Ahead, 3.25, 3, 0.07},       {GrooveMode::Master, -0.125, 4, 0.05},
        {GrooveMode::Master, 7.75, 4, 0.1},       {GrooveMode::Master, -1e-20, 4, 0},
    };
    for (const auto& c : cases)
        EXPECT_NEAR(grooveOffset(c.mode, c.position, c.bar, master.data()), c.expected, 1e-7) << "case " << &c - cases;
    EXPECT_EQ(grooveOffset(GrooveMode::Master, 3.75, 4, nullptr), 0);

    EXPECT_NEAR(quantizeOffset(1.13, 0.25), 0.12, 1e-9);
    EXPECT_EQ(quantizeOffset(1.125, 0.25), -0.125);
    EXPECT_EQ(quantizeOffset(1.13, 0.0625), 0);
}

TEST(PhraseLists, BendPitchesIntoScalesAndTriads) {
    const int cMajor = *stepOfScale({0, 0}), aMinor = *stepOfScale({1, 9});
    EXPECT_EQ(scaleType.valueNames()[aMinor], "am");
    const int cases[][4] = {{1, 0, cMajor, 2}, {6, 0, cMajor, 7},   {4, 0, cMajor, 4},  {0, 1, cMajor, 0},
                            {1, 0, aMinor, 2}, {-3, 0, aMinor, -3}, {-1, 2, aMinor, 0}, {1, 5, 0, 6}};
    for (const auto& [pitch, transposition, scale, expected] : cases)
        EXPECT_EQ(pitchInScale(pitch, transposition, scale), expected) << pitch << " + " << transposition;
    for (const auto& [pitch, expected] : {std::pair(1, 0), {2, 0}, {6, 7}, {10, 12}, {-9, -8}})
        EXPECT_EQ(pitch + shiftToTriad(pitch, 0, 4), expected);
}
