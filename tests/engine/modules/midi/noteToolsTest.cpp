// The MIDI parts that change, add or route single events.
#include <set>

#include "engine/core/patchParameters.h"
#include "tests/engine/content/contentFiles.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;

namespace {

Numbers transpositions(const RunningModule& rig) {
    return numbersOf(rig.noteStarts(), [](auto& heard) { return heard.event.transposition; });
}
Numbers listenersOf(const std::vector<HeardEvent>& events) {
    return numbersOf(events, [](auto& heard) { return heard.listener; });
}
const MidiEvent& lastOf(const RunningModule& rig) {
    return rig.heard.back().event;
}

}  // namespace

TEST(MidiChord, PlaysItsVoicesUnderTheKeysNumber) {
    RunningModule rig("MidiChord");
    rig.set("Vel2", 0);
    rig.set("Cent3", 0.75f);
    rig.noteOn(60, 30);
    rig.noteOff(60);
    EXPECT_EQ(startedNotes(rig), (Numbers{60, 60, 60}));
    EXPECT_EQ(transpositions(rig), (Numbers{0, 3, 7}));
    EXPECT_EQ(velocities(rig), (Numbers{30, 1, 30}));
    EXPECT_EQ(rig.noteStarts()[2].event.finePitch, 0.5f);
    EXPECT_EQ(rig.noteEnds().size(), 1u);
}

TEST(Thru, ShowsThirtyPicturesForAnEvent) {
    RunningModule rig("Thru");
    rig.midi(0xB0, 123, 0);
    EXPECT_EQ(ask<int>(*rig, DataKey::Activity), 0);
    rig.noteOn(60);
    for (int picture = 1; picture <= 31; ++picture) EXPECT_EQ(ask<int>(*rig, DataKey::Activity), picture % 31);
    EXPECT_EQ(rig.heldNotes(), 1);
}

TEST(ControllerToNote, PlaysPedalsByTheirSpeed) {
    RunningModule rig("ControllerToNote");
    rig.set("SoftUp", 51 / 128.0f);
    rig.set("SostUp", 41 / 128.0f);
    rig.set("UserTrigger", 1);
    rig.render(64);
    EXPECT_TRUE(endsAll(rig.heard[rig.heard.size() - 2].event));
    for (const int value : {127, 0}) rig.midi(0xB0, 64, value);
    for (const int value : {64, 63, 127}) rig.midi(0xB0, 66, value);
    for (const int value : {63, 100, 90, 20}) {  // 80 steps from where it went down, in a fifth of a second
        rig.midi(0xB0, 67, value);
        rig.render(9600);
    }
    EXPECT_EQ(startedNotes(rig), (Numbers{60, 35, 37, 40, 37, 39, 50}));
    EXPECT_EQ(velocities(rig), (Numbers{64, 64, 64, 64, 64, 64, 40}));
    EXPECT_TRUE(rig.noteStarts().back().event.releaseHeld);
    EXPECT_EQ(rig.heldNotes(), 3);
}

TEST(SympatheticResonance, PlaysTheSharedHarmonicOfHeldStrings) {
    const struct {
        int held, played, harmonic;
        float gain;
    } cases[] = {{60, 48, 0, 1},     {60, 53, 12, 0.3249f}, {60, 67, 19, 0.3249f}, {60, 65, 24, 0.1681f},
                 {74, 50, 0, 0.49f}, {80, 56, -1, 0},       {95, 83, -1, 0},       {20, 32, -1, 0},
                 {70, 77, -1, 0},    {90, 102, 12, 1},      {81, 76, 19, 0.1681f}, {21, 40, 19, 0.6724f}};
    for (const auto& [held, played, harmonic, gain] : cases) {
        SCOPED_TRACE(held * 1000 + played);
        RunningModule rig("SympatheticResonance");
        rig.noteOn(held);
        rig.noteOn(played);
        ASSERT_EQ(transpositions(rig), harmonic < 0 ? Numbers{} : Numbers{harmonic});
        if (harmonic >= 0) {
            EXPECT_NEAR(lastOf(rig).gain, gain, 1e-6);
        }
        rig.noteOff(held);
        EXPECT_EQ(rig.heldNotes(), 0);
    }
}

TEST(AlternationControl, CountsSpacedNotesAndFallsBack) {
    RunningModule rig("AlternationControl");
    rig.choose("FirstAlt", "3");
    rig.choose("NumAlt", "4");
    for (const int wait : {0, 1000, 1000, 2000, 2000, 2000, 2000, 150000}) {
        rig.render(wait);
        rig.noteOn(60);
    }
    EXPECT_EQ(numbersOf(rig.noteStarts(), [](auto& heard) { return heard.event.alternation; }),
              (Numbers{3, 3, 4, 5, 6, 3, 4, 3}));
    rig.render(2000);
    rig.noteOn(60);
    EXPECT_EQ(ask<int>(*rig, 11), 3);
    rig.set("Reset", 1);
    rig.render(2000);
    rig.noteOn(60);
    EXPECT_EQ(ask<int>(*rig, 11), 2);
}

TEST(AlternationControl, DrawsARandomFirstAtEachReturn) {
    for (const auto& [resetAfter, wait] : {std::pair{"2", 100}, {"-", 1000}}) {  // by count, by time
        RunningModule rig("AlternationControl", 2000);
        rig.choose("FirstAlt", "Random");
        rig.choose("NumAlt", resetAfter);
        rig.set("MaxTime", 0);
        std::set<int> firsts;
        for (int round = 0; round < 100; ++round) {
            rig.render(wait);
            rig.noteOn(60);
            const int first = lastOf(rig).alternation;
            firsts.insert(first);
            rig.render(100);
            rig.noteOn(60);
            ASSERT_EQ(lastOf(rig).alternation, first + 1);
        }
        EXPECT_TRUE(firsts.size() == 11 && *firsts.begin() == 1 && *firsts.rbegin() == 11) << resetAfter;
    }
}

TEST(AlternationControl, TakesTurnsAmongPartsAtTheSongsTempo) {
    RunningModule rig(RunningModule::withListeners("AlternationControl", 3)), other("AlternationControl");
    rig.choose("Dest", "Parts");
    rig.set("SyncMinTime", 1);
    EXPECT_EQ(rig->getParameterInfo(0)->type->getValueText(0.5f), "8");
    EXPECT_EQ(other->getParameterInfo(0)->type->getStepCount(), 0);
    rig.setTempo(240);
    for (const int wait : {0, 5990, 10, 6000, 6000}) {
        rig.render(wait);
        rig.midi(MidiEvent::Hit, 60, 100);
    }
    EXPECT_EQ(listenersOf(rig.noteStarts()), (Numbers{0, 0, 1, 2, 0}));
}

TEST(TuningScales, MovesNotesByTheirDegree) {
    RunningModule rig("TuningScales");
    rig.noteOn(61);
    rig.noteOn(62);
    MidiEvent farDown = midiMessage(MidiEvent::NoteStart, 1, 100);
    farDown.transposition = -12000;
    rig.midi(farDown);
    rig.choose("Select", "Playing Direction");
    for (const int key : {63, 61, 61}) rig.noteOn(key);
    EXPECT_EQ(ask<int>(*rig, 13), -2);
    rig.set("Depth", 0.25f);
    rig.noteOn(73);
    EXPECT_EQ(transpositions(rig), (Numbers{-1, 0, -12001, -1, 0, 0, 0}));
    EXPECT_EQ(lastOf(rig).finePitch, -0.5f);
}

TEST(TuningScales, TakesListsAndFiles) {
    using List = std::array<float, 4>;
    RunningModule rig("TuningScales");
    rig.choose("Length", "3");
    EXPECT_TRUE(tell(*rig, 6, std::array<std::uint8_t, 8>{0x3F, 0x80, 0, 0, 0x40, 0, 0, 0}));
    for (const List& bad : {List{2, 0, 0, 0}, List{1, 1, NAN, 0}, List{1, 1, 0, 129}}) EXPECT_FALSE(tell(*rig, 6, bad));
    EXPECT_EQ(ask<List>(*rig, 6), (List{1, 2, 0, 0}));
    tell(*rig, 14);
    EXPECT_EQ(ask<List>(*rig, 6), (List{1, 0, 0, 2}));
    tell(*rig, 15);
    EXPECT_EQ(ask<List>(*rig, 5), (List{1, 0, -1, 0}));

    EXPECT_FALSE(tell(*rig, 10, std::string("missing.scl")));
    EXPECT_TRUE(tell(*rig, 10, writeContent("three.scl", "Three\n3\n150.0\n700.0\n2/1\n")));
    EXPECT_EQ(ask<List>(*rig, 5), (List{1, 0, 0.5f, 5}));
    EXPECT_EQ(askText(*rig, 7), "Three");
    EXPECT_EQ(ask<float>(*rig, 12), 2 / 127.0f);
}

TEST(MidiTransformer, SendsVelocitiesThroughItsCurve) {
    RunningModule rig("MidiTransformer");
    rig.noteOn(60, 1);
    EXPECT_EQ(lastOf(rig).data2, 0);
    rig.set("X0", 0.2f);
    rig.set("Y2", 0.3f);
    for (const int velocity : {20, 64, 127}) rig.noteOn(60, velocity);
    EXPECT_EQ(velocities(rig), (Numbers{38, 127}));
    EXPECT_EQ(askText(*rig, 15), "Note 60, vel = 127");
}

TEST(MidiTransformer, ConvertsReplacesAndOffsets) {
    for (const auto& [mode, expected] : {std::pair{"On", Numbers{102, 50}}, {"Replace", {102}}, {"Offset", {127}}}) {
        RunningModule rig("MidiTransformer");
        rig.choose("Input", "Aftertouch");
        rig.choose("Convert", mode);
        rig.midi(0xD0, 102, 0);
        rig.midi(0xB0, 1, 50);
        std::erase_if(rig.heard, [](auto& heard) { return !isController(heard.event, 1); });
        EXPECT_EQ(numbersOf(rig.heard, [](auto& heard) { return heard.event.data2; }), expected) << mode;
    }
}

TEST(MidiTransformer, ChildrenHearOnlyTheChangedBend) {
    RunningModule rig("MidiTransformer");
    rig.choose("Input", "Pitch Bend");
    rig.set("Y3", 0.75f);
    rig.render(64);
    rig.heard.clear();
    rig.midi(0xE0, 127, 127);
    ASSERT_EQ(rig.heard.size(), 1u);
    EXPECT_EQ(lastOf(rig).pitch, 0.5f);

    MidiEvent plain = midiMessage(0xE0, 127, 127);
    rig->midiIn(plain);
    EXPECT_EQ(lastOf(rig).data1 + 128 * lastOf(rig).data2, 8192 + 4032);
}

TEST(MidiTransformer, LeavesThePatchItsTuning) {
    RunningModule rig("MidiTransformer");
    rig.choose("Input", "Pitch Bend");
    for (const auto& [conversion, lowest] : {std::pair{"On", 0.0f}, {"Off", 0.6f}}) {
        rig.choose("Convert", conversion);
        rig.set("X0", lowest);  // 0.6: the resting wheel lies outside the curve
        rig.set("X1", lowest);
        rig.patch->setParameter(PatchParameter::Cents, lowest);
        rig.heard.clear();
        rig.render(64);
        ASSERT_FALSE(rig.heard.empty());
        EXPECT_EQ(rig.heard[0].event.status, MidiEvent::PitchState);
        EXPECT_NE(rig.heard[0].event.finePitch, 0);
    }
    rig.midi(0xE0, 127, 127);
    rig.midi(0xE0, 0, 64);
    EXPECT_EQ(lastOf(rig).pitch, 1);
    rig.reset();
    rig.render(64);
    EXPECT_EQ(lastOf(rig).pitch, 0) << "the old bend is forgotten";
}

TEST(MidiTransformer, StillPlaysWhenAnotherInputIsChosen) {
    RunningModule rig("MidiTransformer");
    rig.choose("Convert", "Replace");
    rig.choose("Output", "Note Vel");
    for (const char* input : {"Pitch Bend", "Mod Wheel"}) {
        rig.choose("Input", input);
        rig.noteOn(60);
        EXPECT_EQ(lastOf(rig).data2, 64) << input;
    }
}

TEST(MidiTransformer, ASmoothedBendBeginsInTheMiddle) {
    RunningModule rig("MidiTransformer");
    rig.set("Smooth", 0.1f);
    rig.choose("Input", "Pitch Bend");
    rig.midi(0xE0, 127, 127);
    EXPECT_EQ(lastOf(rig).pitch, 0) << "also when it is chosen under way";

    rig.choose("Output", "Pitch Bend");
    for (const auto& [input, conversion] : {std::pair{"Pitch Bend", "Off"}, {"Mod Wheel", "On"}}) {
        rig.choose("Input", input);
        rig.choose("Convert", conversion);
        rig.reset();
        rig.heard.clear();
        rig.midi(0xB0, 1, 127);
        rig.render(64);
        EXPECT_NEAR(lastOf(rig).pitch, 0, 0.01) << input;
    }
}

TEST(MidiTransformer, GlidesOverTheWholeRangeInItsTime) {
    const struct {
        float smooth;
        int frames, block;
    } cases[] = {{0.1f, 44100, 512}, {0.1f, 44100, 7}, {1, 4410000, 16}};
    for (const auto& [smooth, frames, block] : cases) {
        RunningModule rig("MidiTransformer", 44100);
        rig.choose("Input", "Mod Wheel");
        rig.set("Smooth", smooth);
        rig.midi(0xB0, 1, 127);
        HeardEvent last{};
        while (rig.now < frames * 1.1) {
            rig.render(64 * block, block);
            if (!rig.heard.empty()) last = rig.heard.back();
            rig.heard.clear();
        }
        EXPECT_EQ(last.event.data2, 127);
        EXPECT_EQ(last.frame, (frames / block + 1) * block) << "the end of the block in which it arrives";
    }
}

struct Legato : testing::Test {
    RunningModule rig{RunningModule::withListeners("LegatoIntervalControl", 13)};
};

TEST_F(Legato, ChoosesAChildByTheInterval) {
    rig.choose("NoteChokeTime", "50");
    std::string names;
    for (const int key : {60, 62, 57, 72, 71, 40}) {
        rig.noteOn(key);
        names += askText(*rig, 6) + '|';
        rig.render(5000);
    }
    EXPECT_EQ(listenersOf(rig.noteStarts()), (Numbers{0, 8, 2, 12, 6, 1}));
    EXPECT_EQ(names, "Normal|Interval +2|Interval -5|Extra Up Interv.|Interval -1|Extra Down Interv.|");
    EXPECT_EQ(listenersOf(rig.noteEnds()), (Numbers{0, 8, 2, 12, 6}));
    EXPECT_EQ(rig.noteEnds()[0].frame, 7400);

    EXPECT_EQ(ask<bool>(*rig, 7), true);
    rig.set("HasExtraHighPart", 0);
    EXPECT_EQ(ask<bool>(*rig, 7), false);
    rig.noteOn(41);
    EXPECT_EQ(rig.heard.back().listener, 0);
}

TEST_F(Legato, PlaysEveryTapOfATrillAndLeavesOneNote) {
    rig.choose("NoteChokeTime", "500");
    rig.noteOn(60);
    for (int tap = 0; tap < 6; ++tap) {
        rig.noteOn(62);
        rig.render(4000);
        rig.noteOff(62);
        rig.render(4000);
    }
    EXPECT_EQ(startFrames(rig, 62).size(), 6u);
    rig.render(24000);
    EXPECT_EQ(rig.heldNotes(), 1);

    rig.midi(0xB0, 123, 0);
    rig.midi(MidiEvent::Hit, 64, 100);
    EXPECT_EQ(rig.heldNotes(), 1);
    rig.noteOff(64);
    EXPECT_EQ(rig.heldNotes(), 0);
}
