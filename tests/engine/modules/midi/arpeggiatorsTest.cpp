#include <cmath>

#include "tests/engine/modules/midi/sequencerChecks.h"

namespace {

constexpr int step = 6000;

struct Arpeggios : testing::Test {
    explicit Arpeggios(const char* type) : rig(type) {}
    void press(const Numbers& keys) {
        for (const int key : keys) rig.noteOn(key);
    }
    void lift(const Numbers& keys) {
        for (const int key : keys) rig.noteOff(key);
    }
    void pedal(bool down) { rig.midi(0xB0, 64, down ? 127 : 0); }
    Numbers play(int steps) {
        rig.heard.clear();
        rig.render(steps * step);
        return startedNotes(rig);
    }
    RunningModule rig;
};
struct Arpeggiator : Arpeggios {
    Arpeggiator() : Arpeggios("Arpeggiator") {}
};
struct PolyArp : Arpeggios {
    PolyArp() : Arpeggios("PolyArp") {}
};

}  // namespace

TEST_F(Arpeggiator, PlaysItsOrders) {
    const std::tuple<const char*, const char*, Numbers> cases[] = {
        {"Up", "2", {60, 64, 67, 72, 76, 79, 60}},           {"Down", "2", {79, 76, 72, 67, 64, 60, 79}},
        {"Up and Down", "1", {60, 64, 67, 64, 60, 64, 67}},  {"Up then Down", "1", {60, 64, 67, 67, 64, 60, 60}},
        {"Play Order", "4", {64, 60, 67, 76, 72, 79, 88}},   {"Chord", "1", {60, 64, 67, 60, 64, 67}},
        {"Chord", "2", {60, 64, 67, 72, 64, 67, 72, 76, 67}}};
    for (const auto& [mode, octaves, notes] : cases) {
        rig.choose("Mode", mode);
        rig.choose("Octaves", octaves);
        rig.reset();
        press({64, 60, 67});
        EXPECT_EQ(play(static_cast<int>(notes.size()) / (mode[0] == 'C' ? 3 : 1)), notes) << mode;
    }
}

TEST_F(Arpeggiator, KeepsTime) {
    rig.setTempo(127);
    press({60});
    rig.render(5670000);
    EXPECT_EQ(endFrames(rig)[0], 2835);
    EXPECT_EQ(startFrames(rig).at(1000), 5669291);
}

TEST_F(Arpeggiator, LatchesBySwitchOrPedal) {
    rig.set("Latch", 1);
    press({60, 64});
    lift({60, 64});
    pedal(true);
    pedal(false);
    EXPECT_EQ(play(3), (Numbers{60, 64, 60}));
    press({50});
    lift({50});
    pedal(true);
    rig.set("Latch", 0);
    EXPECT_EQ(play(2), (Numbers{50, 50}));
    EXPECT_EQ(ask<float>(*rig, fourCharCode("stld")), 1);
    pedal(false);
    EXPECT_EQ(play(2), Numbers{});
    EXPECT_EQ(ask<int>(*rig, 17), -1);
    EXPECT_EQ(ask<float>(*rig, fourCharCode("stld")), 0.7f);
}

TEST_F(Arpeggiator, HandsItsKeysOverWhenItIsSwitched) {
    rig.set("Latch", 1);
    press({60, 64, 67});
    lift({64});
    play(1);
    rig.set("Active", 0);
    EXPECT_EQ(play(2), (Numbers{60, 67}));
    lift({60, 67});
    EXPECT_EQ(rig.heldNotes(), 0);
    press({50});
    lift({50});
    rig.set("Active", 1);
    EXPECT_EQ(play(2), (Numbers{50, 50}));
}

TEST_F(PolyArp, PlaysTheChordOfAKeyInTheScale) {
    press({57});
    EXPECT_EQ(play(3), (Numbers{57, 61, 57}));
    EXPECT_EQ(startFrames(rig), (Numbers{0, 6000, 12000}));
    EXPECT_EQ(endFrames(rig)[0], 3120);
    lift({57});

    rig.choose("ResetEvery", "12");
    const std::pair<const char*, Numbers> cases[] = {{"Up", {61, 64, 68, 73, 76, 80, 61}},
                                                     {"Down", {80, 76, 73, 68, 64, 61, 80}},
                                                     {"Up/Down", {61, 64, 68, 73, 76, 80, 76}},
                                                     {"Up Alt", {61, 68, 76, 64, 73, 80, 61}},
                                                     {"Down Alt", {80, 73, 64, 76, 68, 61, 80}}};
    for (const auto& [mode, notes] : cases) {
        rig.choose("Mode", mode);
        press({60});
        EXPECT_EQ(play(7), notes) << mode;
        lift({60});
    }
}

TEST_F(PolyArp, RestsAndAccents) {
    rig.choose("BreakEvery", "3");
    rig.choose("AccentEvery", "4");
    rig.choose("ResetEvery", "12");
    press({57});
    EXPECT_EQ(play(7), (Numbers{57, 61, 64, 69, 73}));
    EXPECT_EQ(startFrames(rig), (Numbers{0, 6000, 18000, 24000, 36000}));
    EXPECT_EQ(velocities(rig), (Numbers{127, 90, 127, 90, 127}));
    rig.choose("ResetEvery", "16");
    EXPECT_EQ(play(3), (Numbers{76, 57, 61}));
}

TEST_F(PolyArp, TiesAndSwings) {
    rig.choose("CombineEvery", "3");
    rig.choose("ResetEvery", "12");
    rig.set("Swing", 1);
    press({57});
    play(6);
    EXPECT_EQ(startFrames(rig), (Numbers{0, 12000, 19000, 31000}));
    EXPECT_EQ(endFrames(rig), (Numbers{9600, 15640, 27640, 33600}));
}

TEST_F(PolyArp, LaterKeysFallIntoStep) {
    press({57});
    rig.render(960);
    press({74});  // still catches the first step
    rig.render(3040);
    press({45, 38});
    lift({57, 74, 38});
    rig.render(2 * step);
    EXPECT_EQ(startedNotes(rig), (Numbers{57, 74, 45, 49}));
    EXPECT_EQ(startFrames(rig), (Numbers{0, 960, 6000, 12000}));
}

TEST_F(PolyArp, PlaysTheHeldKeysInMonoMode) {
    press({40});
    rig.set("PolyMode", 0);
    rig.choose("ResetEvery", "Never");
    lift({40});
    pedal(true);
    press({60, 67, 62});
    lift({60, 67, 62});
    EXPECT_EQ(play(4), (Numbers{60, 62, 67, 60}));
    pedal(false);
    rig.midi(MidiEvent::Hit, 50, 0);  // a muted note of a sequencer
    EXPECT_EQ(play(2), Numbers{});

    rig.midi(0xB0, 123, 0);
    press({127});
    EXPECT_EQ(play(1), Numbers{127});
}

TEST(ArpeggiatorsInTime, AfterTenMinutesOfSmallBlocks) {
    constexpr int rate = 2000, tempo = 133;
    for (const char* type : {"Arpeggiator", "PolyArp"}) {
        RunningModule rig(type, rate);
        rig.setTempo(tempo);
        rig.choose("Rate", "1/8 triplet");
        rig.noteOn(60);
        for (int seconds = 0; seconds < 600; seconds += 4) {
            rig.heard.clear();
            rig.render(4 * rate, 16);
        }
        ASSERT_GE(startFrames(rig).size(), 8u) << type;
        for (const int frame : startFrames(rig))
            EXPECT_NEAR(std::remainder(frame, rate * 20.0 / tempo), 0, 0.6) << type;
    }
}

TEST(ArpeggiatorBelow, PlaysEachNoteOfAChordPartAbove) {
    RunningModule rig(
        "<N4Part Type='MidiChord' Children='2'/><N4Part Type='Arpeggiator' Children='1'/><N4Part Type='Listener'/>");
    rig.set("On4", 1);
    rig.set("Cent4", 0.6f);  // a second voice beside the first
    Numbers expected, pitches;
    for (int key = 30; key < 80; key += 10) {
        rig.noteOn(key);
        expected.insert(expected.end(), {key, key, key + 3, key + 7});
    }
    rig.render(20 * 6000);
    for (int key = 30; key < 80; key += 10) rig.noteOff(key);
    rig.render(20000);
    for (const HeardEvent& start : rig.noteStarts()) pitches.push_back(start.event.data1 + start.event.transposition);
    EXPECT_EQ(pitches, expected);
}
