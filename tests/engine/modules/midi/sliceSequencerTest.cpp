#include <set>

#include "engine/modules/midi/slices/SliceEditor.h"
#include "engine/patterns/patternModels.h"
#include "tests/engine/modules/midi/sliceChecks.h"

using namespace Zov::N4;
using namespace Zov::N4::slices;

namespace {

using Floats = std::vector<float>;

enum { FirstVariation = 29, Extras = 62, Randomize = 69, UndoRandomize, RedoRandomize, RandomizeSteps, Export = 88 };
constexpr int Restore = 0;

SlicePattern evenSlices(int count, float distance, Loop loop = {}) {
    SlicePattern pattern{loop, {}};
    for (int i = 0; i < count; ++i)
        pattern.events.push_back({.position = distance * static_cast<float>(i), .slice = i});
    return pattern;
}

struct Sequencer : RunningModule {
    explicit Sequencer(const SlicePattern& first = {}) : RunningModule("SliceSequencer") { load(0, first); }

    void load(int slot, const SlicePattern& pattern) {
        EXPECT_TRUE(setImage(*module, FirstVariation + slot, pattern.image()));
    }
    SlicePattern pattern(int slot = 0) { return SlicePattern::read(imageAt(*module, FirstVariation + slot)).value(); }
    void edit(int code, int event = 0, float a = 0, float b = 0) { tell(*module, 79, EditCommand{code, event, a, b}); }
    Floats positions(int slot = 0) {
        Floats all;
        for (const SliceEvent& event : pattern(slot).events) all.push_back(event.position);
        return all;
    }
    Numbers sliceNumbers(int slot = 0) {
        Numbers all;
        for (const SliceEvent& event : pattern(slot).events) all.push_back(event.slice);
        return all;
    }
};

}  // namespace

TEST(SliceSequencer, PlaysALoopInTheSongsTempoAndReordersIt) {
    const std::string file = writeFourBeats();
    RunningModule rig("<N4Part Type='SliceSequencer' Children='1'><IMPORT_REXFILE>" + file +
                      "</IMPORT_REXFILE></N4Part><N4Part Type='SlicePlayer'><Content>\n" + file +
                      "\n</Content></N4Part>");  // a line of its own
    rig.noteOn(36);
    const Numbers straight{300, 600, 900, 1200};
    EXPECT_EQ(pitchesOfBar(rig), straight);
    rig.set("RandParamDepth", 1);
    std::set<Numbers> bars;
    for (int press = 0; press < 3; ++press) {
        tell(*rig, Randomize);
        bars.insert(pitchesOfBar(rig));
    }
    EXPECT_NE(bars, std::set{straight});
    tell(*rig, Restore);
    EXPECT_EQ(pitchesOfBar(rig), straight);
    EXPECT_FALSE(rig.setText("IMPORT_REXFILE", "missing.wav"));
}

TEST(SliceSequencer, QuantizesAndSwings) {
    Sequencer rig({{}, {{0.35f, 0}, {0.625f, 1}, {0.66f, 2}, {3.9f, 3}}});
    rig.set("HQDepth", 1);
    rig.noteOn(36);
    rig.render(100000);
    EXPECT_EQ(startFrames(rig), (Numbers{6000, 12000, 18000, 96000}));

    rig.choose("GrooveMode", "1/16 Sw");
    rig.heard.clear();
    for (int i = 0; i < 20; ++i) {  // an edit doesn't lose what the groove holds back
        rig.load(0, rig.pattern());
        rig.render(500);
    }
    EXPECT_EQ(startFrames(rig), (Numbers{104000, 108000}));
}

// A host that follows a tempo map may tell of it with each block.
TEST(SliceSequencer, DrawsARandomGrooveOnceForEachSlice) {
    Numbers starts[2];
    for (const bool tellsTempo : {false, true}) {
        Sequencer rig(evenSlices(8, 0.5f));
        rig.choose("GrooveMode", "Random");
        rig.noteOn(36);
        for (int i = 0; i < 200; ++i) {
            if (tellsTempo) rig.setTempo(120);
            rig.render(480);
        }
        starts[tellsTempo] = startFrames(rig);
    }
    EXPECT_EQ(starts[true], starts[false]);
}

TEST(SliceSequencer, SendsTheValuesOfEachSlice) {
    for (const int block : {64, 1024}) {
        SlicePattern pattern = evenSlices(4, 1);
        pattern.events[0] = {0, 200, 0, 0, 0.5f, -0.5f, -1, 0.25f, 0.75f};
        pattern.events[1].flags = pattern.events[3].flags = SliceEvent::Reversed;
        pattern.events[2].flags = SliceEvent::Muted;
        pattern.events.push_back({.position = 6});
        RunningModule rig("SliceSequencer", 48000, block);
        setImage(*rig, FirstVariation, pattern.image());
        rig.choose("Speed", "1/2 Note");
        rig.choose("NoteRange", "Transp.Loop");
        rig.noteOn(62);
        rig.render(47000, block);
        ASSERT_EQ(startFrames(rig), (Numbers{0, 12000, 36000}));
        const auto hits = rig.noteStarts();
        const MidiEvent& first = hits[0].event;
        EXPECT_EQ((Numbers{first.status, first.data1, first.data2, first.releaseHeld}), (Numbers{0x60, 248, 63, 1}));
        EXPECT_EQ((Floats{first.finePitch, first.pan, first.cutoff, first.decay, first.start}),
                  (Floats{-10, 0, 0.25f, 0.75f, 0}));
        EXPECT_FLOAT_EQ(hits[1].event.start, 0.5f);
        EXPECT_FLOAT_EQ(hits[2].event.start, 0.5f);

        tell(*rig, 79, EditCommand{EditCommand::AuditionSlice, 7});
        rig.render(1);
        EXPECT_EQ(rig.noteStarts().back().event.data1, 55);
        EXPECT_EQ(rig.noteStarts().back().event.start, 0);
    }
}

TEST(SliceSequencer, KeysSwitchVariationsInPhase) {
    for (const bool follows : {true, false}) {
        Sequencer rig(evenSlices(4, 1));
        rig.load(1, evenSlices(8, 0.5f));
        rig.set("KeyFollow", follows);
        rig.noteOn(36);
        rig.render(30000);
        rig.noteOn(37);
        rig.render(20000);
        EXPECT_EQ(startedNotes(rig), (Numbers{48, 49, 51, 52}));
        EXPECT_EQ(rig.shown("ViewVari"), follows ? "1" : "0");
        EXPECT_EQ((ask<std::array<int, 3>>(*rig, DataKey::Activity)), (std::array{1, 3, 1}));
        rig.noteOff(36);
        rig.noteOff(37);
        rig.render(64);
        EXPECT_EQ(rig.heldNotes(), 0);
        EXPECT_EQ(ask<int>(*rig, SequencerKey::Beat), -1);
    }
}

TEST(SliceSequencer, RecordsIntoTheVariationThatPlays) {
    Sequencer rig;
    tell(*rig, SequencerKey::Record, true);
    rig.noteOn(40);  // is no slice
    for (int key = 0; key < 4; ++key) {
        rig.noteOn(48 + key);
        rig.set("ViewVari", 1);
        rig.poll();
        rig.render(key == 0 ? 23500 : 24000);  // a little early from now on
    }
    EXPECT_EQ(rig.positions(), (Floats{0, 1, 2, 3}));
    EXPECT_EQ(rig.pattern(11).count(), 0);
    EXPECT_EQ(startFrames(rig), (Numbers{0, 23500, 47500, 71500}));

    rig.render(12000);
    rig.noteOn(47);
    rig.render(24000);
    rig.noteOff(47);
    rig.render(24000);
    EXPECT_EQ(startFrames(rig), (Numbers{0, 23500, 47500, 71500, 96000, 144000}));
    EXPECT_EQ(rig.sliceNumbers(), (Numbers{0, 2, 3}));

    tell(*rig, SequencerKey::Record, false);
    rig.render(64);
    EXPECT_EQ(transportOf(*rig).running, 0);
    modelAt<NewUndoableSequencerDataModel>(*rig, 87).undo();
    EXPECT_EQ(rig.pattern().count(), 0);
}

TEST(SliceSequencer, ALoopThatIsCutWhileItPlaysGoesOnInTime) {
    Sequencer rig(evenSlices(32, 0.25f, {0, 8}));
    rig.noteOn(36);
    rig.render(157000);
    rig.heard.clear();
    rig.edit(EditCommand::LoopEnd, 0, 0.25f);
    rig.render(12000);
    EXPECT_EQ(startFrames(rig), (Numbers{162000, 168000}));
    EXPECT_EQ(startedNotes(rig), (Numbers{59, 60}));
    rig.edit(EditCommand::LoopStart, 0, 1);
    EXPECT_EQ(rig.pattern().loop.start, 3.75f);
}

TEST(SliceSequencer, Edits) {
    Sequencer rig(evenSlices(3, 1));
    rig.edit(EditCommand::Add, 0, 3.93f, 9);
    rig.edit(EditCommand::Add, 0, 1.05f, 5);
    EXPECT_EQ(rig.positions(), (Floats{0, 1, 2, 3.75f}));
    rig.edit(EditCommand::Select, 0);
    rig.edit(EditCommand::Move, 0, 0.1f, 7);
    EXPECT_EQ(rig.positions()[0], 0);
    rig.edit(EditCommand::Move, 0, 2.45f, 7);
    EXPECT_EQ(ask<int>(*rig, fourCharCode("seve")), 2);
    rig.edit(EditCommand::EndDrag);
    EXPECT_EQ(rig.sliceNumbers(), (Numbers{5, 2, 7, 9}));

    rig.choose("ViewParam", "Pan");
    rig.edit(EditCommand::Draw, 1, 0.75f, EditCommand::AllEvents);
    rig.edit(EditCommand::Draw, 0, 0, EditCommand::ToDefault);
    rig.edit(EditCommand::Mute, 1);
    rig.edit(EditCommand::Delete, 3);
    rig.edit(EditCommand::Operate, EditCommand::DoubleLoop);
    const auto view = ask<PatternView>(*rig, 80).value();
    EXPECT_EQ((Numbers{view.count, view.sliceCount, view.values[3], view.values[4], view.muted[4]}),
              (Numbers{6, 8, 50, 75, 1}));
    EXPECT_EQ(view.loopEnd, 8);
    rig.edit(EditCommand::Operate, EditCommand::ResetPan);
    EXPECT_EQ(rig.pattern().events[1].pan, 0);
    tell(*rig, Restore);
    EXPECT_EQ(rig.positions(), (Floats{0, 1, 2}));

    rig.set("ViewZoom", 0);
    tell(*rig, fourCharCode("aush"));
    EXPECT_EQ(rig->getParameter(rig.indexOf("ViewShift")), 0);
}

TEST(SliceSequencer, FollowsTheSlicesOfItsLoop) {
    Sequencer rig(evenSlices(3, 1));
    rig.load(1, {{}, {{0, 2}, {1, 2}, {2, 0}}});
    tell(*rig, fourCharCode("adds"), std::array{1.0f, 0.5f});
    tell(*rig, fourCharCode("movs"), std::array{2.0f, 1.125f});
    EXPECT_EQ(rig.positions(), (Floats{0, 0.5f, 1.125f, 2}));
    EXPECT_EQ(rig.sliceNumbers(1), (Numbers{3, 3, 0}));
    EXPECT_EQ(rig.pattern(2).count(), 0);
    tell(*rig, fourCharCode("dels"), 3);
    EXPECT_EQ(rig.sliceNumbers(1), Numbers{0});
}

TEST(SliceSequencer, ImportsOnlyTheNotesThatAreSlices) {
    Sequencer rig;
    rig.setBarLength(5);
    rig.set("ViewVari", 1);
    const Image file = fileOf({{10, 0xB0, 119, 2},
                               {10, 0x90, 50, 127},
                               {10, 0x90, 60, 127},
                               {11, 0xB0, 1, 9},
                               {12, 0x90, 30, 99},
                               {19, 0x91, 52, 64},
                               {19.5, 0x81, 52, 0}});
    EXPECT_TRUE(setImage(*rig, 58, file));
    EXPECT_FALSE(tell(*rig, 58, std::string("no file")));
    EXPECT_FALSE(setImage(*rig, 58, fileOf({{0, 0x90, 36, 127}, {1, 0x80, 36, 0}})));
    EXPECT_EQ(rig.positions(3), (Floats{0, 9}));
    EXPECT_EQ(rig.sliceNumbers(3), (Numbers{2, 132}));  // the file bears our name
    EXPECT_EQ(rig.pattern(3).loop.end, 10);
    EXPECT_EQ(rig.pattern(3).events[1].tag, 2);
}

TEST(SliceSequencer, GetsBackWhatItExports) {
    const SlicePattern pattern{{}, {{1, 100, 0, 4, 0, 0.5f, -0.25f}, {2, 150, 0, 0, 1, -1, 1, 0.5f, 0.25f}, {7, 1}}};
    Sequencer rig(pattern);
    rig.noteOn(36);
    rig.set("ViewVari", 1);
    const Image extras = imageAt(*rig, Extras), file = imageAt(*rig, Export);
    setImage(*rig, Extras, extras);
    ASSERT_TRUE(setImage(*rig, 57, file));
    SlicePattern expected = pattern;
    expected.events.pop_back();
    expected.events[0].level = 1.0f / 127;
    EXPECT_EQ(rig.pattern(11).image(), expected.image());

    rig.load(0, {{0, 8}, {{0, 0}, {1, 1}, {.position = 2, .flags = SliceEvent::Muted}}});
    ASSERT_TRUE(setImage(*rig, 57, imageAt(*rig, Export)));
    EXPECT_EQ(rig.pattern(11).loop.end, 8) << "though its second bar is muted";
}

TEST(SliceSequencer, ChecksImages) {
    Sequencer rig({{3, 3}, {{20, 999}, {NAN, -5}}});
    EXPECT_EQ(rig.pattern().image(), (SlicePattern{{}, {{0, 0}, {15.95f, 207}}}.image()));
    const Image image = evenSlices(2, 1, {2, 6}).image();
    EXPECT_FALSE(setImage(*rig, FirstVariation, std::span(image).first(100)));
    EXPECT_TRUE(setImage(*rig, FirstVariation, std::span(image).first(104)));
    EXPECT_EQ(rig.pattern().loop.start, 0);
}

TEST(SliceSequencer, RandomizingKeepsTheShapeOfAnyPattern) {
    for (const SlicePattern& pattern : {SlicePattern(), evenSlices(3, 0.5f, {0, 2}), evenSlices(16, 0.5f, {0, 8})}) {
        Sequencer rig(pattern);
        for (const char* key : {"RandParamDepth", "RandParamPit", "RandParamRev"}) rig.set(key, 1);
        std::set<Image> results;
        for (int press = 0; press < 20; ++press) {
            tell(*rig, Randomize);
            results.insert(imageAt(*rig, FirstVariation));
            EXPECT_EQ(rig.positions(), Sequencer(pattern).positions());  // eighths change places with eighths
            for (const int slice : rig.sliceNumbers()) EXPECT_LT(slice, pattern.count());
        }
        EXPECT_EQ(results.size(), pattern.count() > 0 ? 20u : 1u);
    }
}

TEST(SliceSequencer, StepsThroughRandomResultsOnlyWithinTheirSeries) {
    Sequencer rig(evenSlices(16, 0.25f));
    rig.set("RandParamLev", 1);
    std::vector<Image> results;
    for (int press = 0; press < 3; ++press) {
        tell(*rig, Randomize);
        results.push_back(rig.pattern().image());
    }
    tell(*rig, UndoRandomize);
    EXPECT_EQ(rig.pattern().image(), results[1]);
    EXPECT_EQ(ask<int>(*rig, RandomizeSteps), 3);
    tell(*rig, RedoRandomize);
    EXPECT_EQ(rig.pattern().image(), results[2]);

    rig.edit(EditCommand::Delete, 0);
    tell(*rig, UndoRandomize);
    tell(*rig, Randomize);
    EXPECT_EQ(rig.pattern().count(), 15);
    rig.set("ViewVari", 1);
    EXPECT_EQ(ask<int>(*rig, RandomizeSteps), 0);
}
