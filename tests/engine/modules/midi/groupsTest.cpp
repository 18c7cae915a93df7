// FilterGroup, SustainResonance and TestArp.
#include <cmath>

#include "engine/core/patchParameters.h"
#include "tests/engine/modules/midi/sequencerChecks.h"
#include "tests/engine/modules/rig/SetModule.h"

using namespace Zov::N4;

namespace {

struct Group : SetModule {
    explicit Group(const Settings& settings) : SetModule("FilterGroup", Settings{{"Filtering", 1}} + settings) {}

    float gainOf(int note, int velocity = 100) {  // of a key that stays down
        heard.clear();
        noteOn(note, velocity);
        return noteStarts().empty() ? 0 : noteStarts()[0].event.gain;
    }
    void pedal(bool down) { midi(MidiEvent::Controller, MidiController::Sustain, down ? 127 : 0); }
};

}  // namespace

TEST(FilterGroup, RangesHaveSoftEdges) {
    Group keys({{"RangeLow1", 60 / 127.0}, {"RangeHigh1", 72 / 127.0}, {"FadeHigh1", 0.25}});
    for (const auto& [key, gain] : {std::pair{47, 0.0f}, {59, 0}, {60, 0.375f}, {66, 0.1875f}, {73, 0}, {200, 0}})
        EXPECT_FLOAT_EQ(keys.gainOf(key), gain) << key;
    EXPECT_EQ(keys.shown("RangeLow1"), "C3");

    Group outside({{"RangeLow2", 0.75}, {"RangeHigh2", 0.25}, {"FadeLow2", 0.1}});
    for (const auto& [velocity, gain] : {std::pair{32, 1.0f}, {33, 0}, {95, 0}, {96, 1 / 13.0f}, {108, 1}})
        EXPECT_FLOAT_EQ(outside.gainOf(60, velocity), gain) << velocity;
}

TEST(FilterGroup, GivesSoftAndLoudNotesTheirOwnInstruments) {
    const auto group = [](const char* range) {
        return std::string("<N4Part Type='FilterGroup' Children='1'><Filtering>1</Filtering>") + range +
               "</N4Part><N4Part Type='Listener'/>";
    };
    RunningModule rig(group("<RangeHigh2>0.496</RangeHigh2><Pan>0</Pan>") +
                      group("<RangeLow2>0.5</RangeLow2><Pan>1</Pan>"));
    for (const int velocity : {63, 64}) {
        rig.noteOn(60, velocity);
        const StereoSignal sound = rig.render(1000);
        EXPECT_NEAR(peakOf(sound[velocity - 63]), 0.1, 0.01);
        EXPECT_EQ(peakOf(sound[64 - velocity]), 0);
        rig.noteOff(60);
        EXPECT_EQ(rig.heldNotes(), 0);
    }
}

TEST(FilterGroup, MeasuresThePlaying) {
    Group legato({{"Condition1", "Legato Interval"}, {"RangeLow1", "+1"}, {"RangeHigh1", "+2"}});
    EXPECT_EQ((std::array{legato.gainOf(60), legato.gainOf(62), legato.gainOf(70), legato.gainOf(71)}),
              (std::array<float, 4>{0, 1, 0, 1}));

    Group third({{"Condition1", "Held Notes"}, {"RangeLow1", "2"}});
    EXPECT_EQ((std::array{third.gainOf(60), third.gainOf(62), third.gainOf(70)}), (std::array<float, 3>{0, 0, 1}));

    Group repeated({{"Condition1", "Playing Speed"}, {"RangeHigh1", 0.25}});  // 0.1 s
    for (const auto& [frames, gain] : {std::pair{0, 0}, {4000, 1}, {5000, 0}}) {
        repeated.render(frames);
        EXPECT_EQ(repeated.gainOf(60), gain);
    }

    Group keyswitch({{"Condition1", "Keyswitch"}, {"RangeLow1", "20"}, {"RangeHigh1", "20"}});
    for (const auto& [shown, gain] : {std::pair{19, 0}, {20, 1}, {21, 0}, {0, 1}}) {
        keyswitch.patch->setParameter(PatchParameter::Keyswitch, static_cast<float>(shown) / 32);
        keyswitch.render(1);
        EXPECT_EQ(keyswitch.gainOf(60), gain) << shown;
    }

    Group knob({{"Condition3", "Smart Knob 1"}, {"FadeLow3", 1}});
    knob.patch->setParameter(PatchParameter::Knob1, 0.25f);
    knob.render(1);
    knob.set("Active3", 1);
    EXPECT_EQ(knob.gainOf(60), 0.25f);
}

TEST(FilterGroup, EachKeyOfAChordHasItsOwnRelease) {
    for (const char* mode : {"Key Up", "Note Off"}) {
        Group rig({{"SendNoteOn", mode}, {"RangeLow2", 0.5}, {"HoldTimeToVelocity", 0.5}, {"HoldTimeToLevel", 0.5}});
        rig.noteOn(60, 101);
        rig.noteOn(64, 20);
        rig.render(24000);
        for (const int key : {60, 64, 60}) rig.noteOff(key);
        ASSERT_EQ(startedNotes(rig), Numbers{60}) << mode;
        EXPECT_EQ(velocities(rig), Numbers{50});
        EXPECT_NEAR(rig.noteStarts()[0].event.gain, 1 / std::sqrt(5), 1e-4);
    }
}

TEST(FilterGroup, ASequencersNotesEndWhateverItWaitsFor) {
    for (const char* trigger : {"Note On", "Note Off", "Key Up", "Condition A True"}) {
        Group keys(Settings{{"SendNoteOn", trigger}});
        keys.midi(MidiEvent::Hit, 60, 100);
        EXPECT_EQ(keys.heldNotes(), 1) << trigger;
        keys.noteOff(60);
        EXPECT_EQ(keys.heldNotes(), 0) << trigger;
    }
}

TEST(FilterGroup, AReleaseMayBringItsOwnVelocity) {
    Group rig({{"SendNoteOn", "Key Up"}, {"NoteOnVelocity", "Note-off"}});
    for (const int velocity : {40, 0}) {  // without one the key's counts
        rig.noteOn(60, 100);
        rig.midi(MidiEvent::NoteOff, 60, velocity);
    }
    EXPECT_EQ(velocities(rig), (Numbers{40, 100}));
}

TEST(FilterGroup, ThePedalHoldsReleasesBack) {
    Group rig(Settings{{"SendNoteOn", "Note Off"}});
    rig.pedal(true);
    for (const int key : {60, 62, 64}) {
        rig.noteOn(key);
        rig.noteOff(key);
    }
    rig.noteOn(62);
    EXPECT_EQ(startedNotes(rig), Numbers{});
    for (const bool down : {false, true, false}) rig.pedal(down);
    EXPECT_EQ(startedNotes(rig), (Numbers{64, 60}));
}

TEST(FilterGroup, AConditionThatBecomesTrueStrikesTheHeldKeys) {
    Group rig(
        {{"SendNoteOn", "Condition A True"}, {"Condition1", "Sustain Pedal"}, {"RangeLow1", 0.5}, {"RangeLow2", 0.5}});
    rig.noteOn(60, 90);
    rig.noteOn(64, 120);
    rig.noteOn(67, 10);
    rig.pedal(true);
    rig.pedal(true);
    EXPECT_EQ(velocities(rig), (Numbers{90, 120}));

    for (const int block : {64, 500}) {
        Group late({{"SendNoteOn", "Condition A True"},
                    {"Condition1", "Playing Speed"},
                    {"RangeLow1", 0.25},
                    {"RangeHigh1", 0.5}});
        late.noteOn(60);
        late.render(9000, block);
        ASSERT_EQ(startFrames(late).size(), 1u);
        EXPECT_NEAR(startFrames(late)[0], 4800, 1);
    }
}

TEST(FilterGroup, TransposesAndLeavesNothingOnAtAChange) {
    SetModule rig("FilterGroup", {{"Octave", "-1"}, {"Transpose", "+2"}, {"FineTune", 0.75}, {"BendRangeUp", "7"}});
    rig.midi(MidiEvent::PitchBend, 0, 100);
    EXPECT_EQ(rig.heard.back().event.data1, 7);
    EXPECT_EQ(rig.heard.back().event.finePitch, 0.5f);
    rig.noteOn(60);
    EXPECT_EQ(rig.heard.back().event.transposition, -10);
    setAll(rig, {{"Filtering", 1}, {"SendNoteOn", "Key Up"}});
    rig.render(1);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST(FilterGroup, InAGroupItFollowsThatOnesLevel) {
    RunningModule rig(
        "<N4Part Type='FilterGroup' Children='2'><Level>0.25</Level></N4Part>"
        "<N4Part Type='FilterGroup' Children='1'/><N4Part Type='Listener'/>");
    rig.noteOn(60);
    EXPECT_NEAR(peakOf(rig.render(1000)), 0.025, 0.002);
    rig.patch->setParameter(PatchParameter::Level, 0.5f);  // counts once, wherever the inner group goes
    for (const auto& [bus, peak] : {std::pair{1 / 32.0f, 0.025}, {0.0f, 0.00625}}) {
        rig.part(1).setParameter(rig.indexOf("OutputBus"), bus);
        rig.render(24000);
        EXPECT_NEAR(peakOf(rig.render(1000)), peak, peak / 10);
    }
    for (const float bus : {0.0f, 1 / 32.0f}) {
        rig.part(1).setParameter(rig.indexOf("OutputBus"), bus);
        for (const float muted : {0.0f, 1.0f}) {
            rig.patch->setPartParameter(2, kxDSP::muteIndex, muted);
            rig.render(4000);
            EXPECT_EQ(peakOf(rig.render(1000)) == 0, muted == 1) << bus;
        }
    }
}

TEST(FilterGroup, ThePatchsLevelCountsOnceFromTheFirstBlockOn) {
    for (const std::string above : {"FilterGroup", "VocalSynth"}) {
        const auto firstPeak = [&](float level) {
            RunningModule rig("<N4Part Type='" + above +
                              "' Children='3'/><N4Part Type='TestArp'/>"
                              "<N4Part Type='FilterGroup' Children='1'/><N4Part Type='Listener'/>");
            rig.patch->setParameter(PatchParameter::Level, level);
            rig.render(64);
            rig.load(rig.save());
            rig.reset();
            rig.noteOn(60);
            return peakOf(rig.render(above == "FilterGroup" ? 240 : 24000));
        };
        EXPECT_NEAR(firstPeak(0.5f) / firstPeak(1), 0.25, 0.01) << above;
    }
}

TEST(FilterGroup, TakesOverTheZonesOfAnotherPart) {
    RunningModule rig("<N4Part Type='FilterGroup'/><N4Part Type='Sampler'/>");
    for (const auto& [index, value] :
         {std::pair{3, 0.3f}, {22, 0.75f}, {28, 0.25f}, {30, 0.5f}, {32, 0}, {33, 0}, {34, 1}, {35, 0}})
        rig.part(1).setParameter(index, value);
    EXPECT_FALSE(tell(*rig, 49, 0.0));
    EXPECT_TRUE(rig->setData(49, &rig.part(1), sizeof(void*)));
    rig.poll();
    for (const auto& [key, value] : {std::pair{"Level", 0.3f},
                                     {"Octave", 0.75f},
                                     {"Filtering", 1},
                                     {"RangeLow1", 0.25f},
                                     {"RangeHigh1", 0.5f},
                                     {"Active2", 0}})
        EXPECT_EQ(rig->getParameter(rig.indexOf(key)), value) << key;
}

TEST(SustainResonance, HeldKeysComeInWithThePedal) {
    RunningModule rig("SustainResonance", 4800);
    MidiEvent plain = midiMessage(MidiEvent::NoteOn, 60, 100);
    rig->midiIn(plain);
    rig.noteOn(200, 127);
    rig.noteOn(62, 5);
    rig.noteOn(64);
    rig.noteOff(64);
    rig.render(48000);
    rig.midi(MidiEvent::Controller, MidiController::Sustain, 127);
    ASSERT_EQ(velocities(rig), Numbers{90});
    EXPECT_NEAR(rig.noteStarts()[0].event.gain, 0.607, 0.001);
    rig.noteOn(70);
    rig.noteOff(70);
    EXPECT_EQ(rig.heldNotes(), 2);
    rig.midi(MidiEvent::Controller, MidiController::Sustain, 0);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST(SustainResonance, KnowsEachNoteOfAChordPartAbove) {
    RunningModule rig(
        "<N4Part Type='MidiChord' Children='2'/><N4Part Type='SustainResonance' Children='1'/>"
        "<N4Part Type='Listener'/>");
    rig.set("On4", 1);
    rig.set("Cent4", 0.6f);  // a second voice beside the first
    for (int key = 0; key < 128; ++key) rig.noteOn(key);
    for (int key = 0; key < 127; ++key) rig.noteOff(key);
    rig.midi(MidiEvent::Controller, MidiController::Sustain, 127);
    EXPECT_EQ(rig.noteStarts().size(), 4u);
}

TEST(TestArp, MirrorsKeysOnly) {
    RunningModule rig("TestArp");
    MidiEvent key = midiMessage(MidiEvent::NoteOn, 64, 100);
    rig->midiIn(key);
    rig.midi(MidiEvent::Controller, 7, 100);
    rig.noteOff(0);
    EXPECT_EQ(key.data1, 64);
    EXPECT_EQ(numbersOf(rig.heard, [](const HeardEvent& heard) { return heard.event.data1; }), (Numbers{63, 7, 127}));
}

TEST(FilterGroup, OnlyASendBeforeTheLevelIsHeardWhenThatIsDown) {
    for (const bool pre : {false, true}) {
        RunningModule group("FilterGroup");
        group.set("Level", 0);
        group.set("Send2On", 1);
        group.set("Send2Pre", pre);
        group.set("Send2Level", 1);
        group.reset();
        group.noteOn(60);
        EXPECT_EQ(peakOf(group.render(4800)) > 0.01f, pre);
    }
}
