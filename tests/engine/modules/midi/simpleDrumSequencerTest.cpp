#include <cmath>

#include "engine/modules/midi/drumSteps/DrumPattern.h"
#include "engine/patterns/patternModels.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;
using drumSteps::DrumPattern;

namespace {

constexpr int kick = 48, hiHat = 52;
constexpr int quarter = 24000, bar = 4 * quarter;

struct DrumSequencer : testing::Test {
    // Pattern n gets one hit of pad n, at the start of the bar.
    void loadMarkers(int count) {
        for (int n = 0; n < count; ++n) {
            DrumPattern pattern;
            pattern.rows[n].active = pattern.rows[n].steps[0].on = 1;
            setImage(*rig, 33 + n, pattern.image());
        }
    }
    auto& cells() { return modelAt<AbstractPatternDataModel>(*rig, 67); }
    auto& slots() { return modelAt<AbstractMultiPatternModel>(*rig, 68); }

    RunningModule rig{"SimpleDrumSequencer"};
};

}  // namespace

TEST_F(DrumSequencer, SwingsItsFirstBeat) {
    rig.set("GrooveDepth", 1);
    rig.noteOn(60);
    rig.render(quarter);
    EXPECT_EQ(startFrames(rig, hiHat), (Numbers{0, 8000, 12000, 20000}));
    EXPECT_EQ(velocities(rig, hiHat), (Numbers{127, 64, 96, 96}));

    // No edit takes a hit away, wherever the groove holds it.
    for (int done = quarter; done < bar; done += 300) {
        cells().setCellFlag(0, 0, 1, true);
        rig.render(300);
    }
    EXPECT_EQ(startFrames(rig, hiHat).size(), 16u);
    EXPECT_EQ(startFrames(rig, kick), (Numbers{0, 24000, 48000, 72000}));

    rig.set("Triplets", 1);
    rig.heard.clear();
    rig.render(quarter);
    EXPECT_EQ(startFrames(rig, hiHat), (Numbers{bar, bar + 9333, bar + 17333}));
}

TEST_F(DrumSequencer, StartsWithTheSongOnlyWhileThatRuns) {
    const struct {
        const char* sync;
        bool playing;
        float position;
    } cases[] = {{"Beat", true, 1.5f}, {"1/16", true, 0.5f}, {"Off", true, 0}, {"Beat", false, 0}};
    for (const auto& [sync, playing, position] : cases) {
        rig.choose("Sync", sync);
        rig.setPlaying(playing);
        rig.jumpTo(5.5);
        rig.noteOn(60);
        EXPECT_EQ(ask<float>(*rig, SequencerKey::Position), position) << sync;
        rig.noteOff(60);
        rig.render(1);
        EXPECT_FALSE(ask<float>(*rig, SequencerKey::Position));
    }
    rig.setPlaying(true);
    rig.noteOn(60);
    rig.jumpTo(-1);
    EXPECT_EQ(ask<int>(*rig, SequencerKey::Beat), 3);
}

TEST_F(DrumSequencer, PlaysTheDownbeatOfACycleOverASofterHit) {
    rig.noteOn(60);
    rig.render(quarter / 2 + 100);
    rig.heard.clear();
    rig.jumpTo(rig.stream.position() - 0.5);
    rig.render(100);
    EXPECT_EQ(velocities(rig, hiHat), Numbers{127});
}

TEST_F(DrumSequencer, ChainsThePatternsOfTheHeldKeys) {
    loadMarkers(3);
    for (const int key : {61, 60, 62}) rig.noteOn(key);
    EXPECT_EQ(slots().activePatterns(), (Numbers{0, 1, 2}));
    rig.render(3 * bar + 100);
    rig.noteOff(60);
    rig.render(2 * bar);
    EXPECT_EQ(startedNotes(rig), (Numbers{49, 48, 50, 49, 50, 49}));
    EXPECT_EQ(startFrames(rig), (Numbers{0, bar, 2 * bar, 3 * bar, 4 * bar, 5 * bar}));
}

TEST_F(DrumSequencer, IsPlayedAndChainedFromTheEditor) {
    static std::string codes;
    loadMarkers(6);
    ReportedKeys reported(*rig);
    slots().addListener([](void*, int code) { codes += std::to_string(code); }, nullptr);
    slots().selectPattern(5, 0);
    rig.render(bar);
    rig.set("Play", 1);
    slots().selectPattern(2, 1);
    rig.render(2 * bar + 1);
    EXPECT_EQ(startedNotes(rig), (Numbers{53, 50, 53}));
    EXPECT_EQ(rig->getParameter(1), 0);
    EXPECT_EQ(transportOf(*rig).hold, TransportDisplay::Held);
    EXPECT_EQ(cells().playheadCell(5).flags, 1);

    EXPECT_EQ(codes, "") << "no editor code in a render call";
    rig.set("Stop", 1);
    rig.render(1);
    rig.poll();
    EXPECT_EQ(std::exchange(codes, ""), "10");
    for (const int key : {54, 69, 57 + 2, 57 + 5, fourCharCode("cech"), fourCharCode("ptch"), fourCharCode("pdch")})
        EXPECT_TRUE(reported.take(key)) << key;
    EXPECT_FALSE(reported.take(57));
    EXPECT_EQ(cells().playheadCell(5).start, -1);
}

TEST_F(DrumSequencer, KeysPlayThePadsThatAreHeard) {
    rig.set("NoteOffResponse", 1);
    for (const int key : {36, 38, 42, 51, 52, 35, 76}) rig.noteOn(key);
    EXPECT_EQ(startedNotes(rig), (Numbers{48, 49, 52, 56}));
    rig.set("Solo2", 1);
    rig.set("Mute1", 1);
    EXPECT_EQ((ask<std::array<int, 10>>(*rig, 56)), (std::array{2, 1, 3, 3, 3, 3, 3, 3, 3, 3}));
    for (const int key : {36, 38, 42, 51}) rig.noteOff(key);
    EXPECT_EQ(rig.heldNotes(), 0);

    rig.heard.clear();
    rig.noteOn(36);
    tell(*rig, 55, 1);
    rig.noteOn(60);
    rig.render(bar);
    EXPECT_EQ(startedNotes(rig), (Numbers{49, 49, 49}));
}

TEST_F(DrumSequencer, AHitIsNotRepeatedAtOnce) {
    rig.choose("PattChaining", "Off");
    cells().setCellValue(4, 0, 0, 0.7f);
    rig.noteOn(60);
    rig.render(200);
    rig.heard.clear();
    rig.noteOn(61);  // still in time for its first step
    rig.render(200);
    ASSERT_EQ(rig.heard.size(), 1u);
    EXPECT_TRUE(endsNote(rig.heard[0].event) && rig.heard[0].event.data1 == hiHat);
}

TEST_F(DrumSequencer, ModelsEditSteps) {
    EXPECT_EQ(slots().patternName(9), "10 - A3");
    EXPECT_EQ(slots().patternName(16), "");
    slots().pastePattern(0);  // nothing was copied
    EXPECT_EQ(imageAt(*rig, 33).size(), 148u);
    for (const int step : {1, 2, 3, 3, 16}) cells().setCellFlag(0, step, 1, false);
    cells().setCellValue(0, 1, 0, 0.5f);
    cells().setCellValue(0, 2, 0, 0);
    const PatternCell cell = cells().cell(0, 1);
    EXPECT_TRUE(cell.start == 0.25f && cell.flags == 1 && cell.values == std::vector{1.0f / 3});
    EXPECT_TRUE(cells().laneInfo(0).active && !cells().laneInfo(1).active);
    slots().copyPattern(0);
    slots().clearPattern(0);
    slots().pastePattern(15);
    rig.noteOn(75);
    rig.render(bar);
    EXPECT_EQ(velocities(rig), Numbers{64});
}

TEST_F(DrumSequencer, TakesOnlyWholeImages) {
    const Image first = imageAt(*rig, 33), second = imageAt(*rig, 34);
    ASSERT_EQ(first.size(), 372u);
    for (std::size_t size = 0; size < first.size(); ++size)
        EXPECT_FALSE(setImage(*rig, 34, ImageView(first).first(size)));
    EXPECT_EQ(imageAt(*rig, 34), second);

    for (const auto& [length, taken] : {std::pair(0.0f, 4.0f), {NAN, 4}, {17, 4}, {6, 6}}) {
        Image image = first;
        std::memcpy(image.data(), &length, sizeof length);
        setImage(*rig, 34, image);
        EXPECT_EQ(DrumPattern::read(imageAt(*rig, 34))->length, taken);
    }
    rig.noteOn(61);
    rig.render(6 * quarter + 1);
    EXPECT_EQ(startFrames(rig, kick), (Numbers{0, 24000, 48000, 72000, 144000}));
}
