#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;

namespace {

constexpr int quarter = 24000;

Image noteFile(int note, double start, double end) {
    return fileOf({{start, 0x90, note, 100}, {end, 0x80, note, 0}});
}

void load(RunningModule& rig, const Image& file, int slot = 0) {
    ASSERT_TRUE(setImage(*rig, rig.indexOf("Phrase1") + slot, file));
}

Numbers every(int frames, int count) {
    Numbers numbers;
    for (int i = 0; i < count; ++i) numbers.push_back(i * frames);
    return numbers;
}

struct PhrasePlayerTest : testing::Test {
    RunningModule rig{"PhrasePlayer"};
};
struct DrumPlayerTest : testing::Test {
    RunningModule rig{"DrumPlayer"};
};

}  // namespace

TEST(FilePlayers, KeepTimeWhateverTheBlocks) {
    std::vector<TimedMessage> sixteenths;
    for (int i = 0; i < 48; ++i)
        sixteenths.insert(sixteenths.end(), {{i / 4.0, 0x90, 40, 100}, {(i + 1) / 4.0, 0x80, 40, 0}});
    for (const char* type : {"PhrasePlayer", "DrumPlayer"})
        for (const int block : {64, 1000}) {
            RunningModule rig(type, 48000, 1000);
            load(rig, fileOf(sixteenths));
            rig.noteOn(36);
            rig.render(16 * quarter, block);  // its last end lies on a bar line, which adds a bar
            EXPECT_EQ(startFrames(rig), every(6000, 48)) << type << block;

            rig.heard.clear();
            rig.now = 0;
            rig.set("SwingDepth", 1);
            rig.choose("SwingMode", "1/16/");
            rig.render(3000, block);
            rig.setTempo(240);
            rig.render(5000, block);
            EXPECT_EQ(startFrames(rig), (Numbers{0, 5500, 7500})) << type << block;
        }
}

TEST(FilePlayers, StopWithTheSongThePatchOrAllNotes) {
    const std::function<void(RunningModule&)> causes[] = {
        [](RunningModule& rig) { rig.setPlaying(false); },
        [](RunningModule& rig) { rig->patchDisabled(); },
        [](RunningModule& rig) { rig.midi(MidiEvent::Controller, MidiController::AllNotesOff, 0); },
        [](RunningModule& rig) { rig.set("Latch", 0); },
        [](RunningModule& rig) { load(rig, {}); },
    };
    for (const char* type : {"PhrasePlayer", "DrumPlayer"})
        for (const auto& cause : causes) {
            RunningModule rig(type);
            load(rig, noteFile(40, 0, 3));
            rig.set("Latch", 1);
            rig.noteOn(36);
            rig.noteOff(36);
            EXPECT_FALSE(setImage(*rig, rig.indexOf("Phrase1"), Image(30))) << "isn't a file";
            rig.render(5 * quarter);
            cause(rig);
            rig.render(1);
            EXPECT_EQ(rig.heldNotes(), 0) << type << &cause - causes;
            rig.render(4 * quarter);
            EXPECT_EQ(startFrames(rig), every(4 * quarter, 2)) << type << &cause - causes;
        }
}

TEST_F(PhrasePlayerTest, APassLastsWholeBarsOfTheSongAlsoAfterLoading) {
    load(rig, noteFile(48, 0, 2.5));
    tell(*rig, 17, std::string("Waltz"));
    RunningModule loaded("PhrasePlayer");
    loaded.load(rig.save());
    EXPECT_EQ(loaded.save(), rig.save());
    EXPECT_EQ(askText(*loaded, 17), "Waltz");
    for (RunningModule* player : {&rig, &loaded}) {
        player->setBarLength(3);
        player->noteOn(48);
        player->render(4 * quarter);
        EXPECT_EQ(startFrames(*player, 60), (Numbers{0, 72000}));
    }
}

TEST_F(PhrasePlayerTest, SwingDelaysNoPassAndCutsNoNote) {
    load(rig, fileOf({{0, 0x90, 48, 100}, {1, 0x80, 48, 0}, {2.75, 0x90, 50, 100}, {2.9, 0x80, 50, 0}}));
    rig.setBarLength(3);
    rig.set("SwingDepth", 1);
    rig.choose("SwingMode", "1/4");
    rig.noteOn(36);
    rig.render(6 * quarter);
    EXPECT_EQ(startFrames(rig), (Numbers{0, 68000, 72000, 140000}));
    EXPECT_EQ(endFrames(rig), (Numbers{32000, 70400, 104000, 142400}));
}

TEST_F(PhrasePlayerTest, EachKeyIsAVoice) {
    load(rig, fileOf({{0, 0x90, 30, 100}, {1, 0x80, 30, 0}, {2, 0x90, 50, 100}, {3, 0x80, 50, 0}}));
    rig.noteOn(36);
    rig.render(500);
    rig.noteOn(43);  // of the same chord: both begin again
    rig.noteOn(0);   // its first note lies below all notes
    rig.render(2 * quarter + 100);
    EXPECT_EQ(startedNotes(rig), (Numbers{30, 30, 37, 50, 57, 14}));
    rig.noteOff(43);
    rig.noteOff(0);
    EXPECT_EQ(rig.heldNotes(), 1);

    rig.render(quarter);
    rig.heard.clear();
    rig.noteOn(40);  // behind the pass's last event it waits for the next pass
    rig.render(quarter);
    EXPECT_EQ(startFrames(rig), (Numbers{96500, 96500}));
}

TEST_F(PhrasePlayerTest, KeysThatAreStillHeldTakeOver) {
    load(rig, fileOf({{0, 0x90, 36, 100},
                      {1, 0x80, 36, 0},
                      {1, 0x90, 36, 100},
                      {2, 0x80, 36, 0},
                      {2, 0x90, 36, 100},
                      {3, 0x80, 36, 0},
                      {3, 0x90, 36, 100},
                      {3.9, 0x80, 36, 0}}));
    rig.set("Polyphonic", 0);
    rig.noteOn(50);
    rig.noteOn(60);
    rig.render(quarter / 2);
    rig.noteOn(62);
    rig.render(quarter);
    EXPECT_EQ(rig.heldNotes(), 1);
    rig.noteOff(62);
    rig.render(quarter);
    rig.set("Latch", 1);
    rig.noteOn(70);
    rig.noteOff(70);
    rig.render(quarter);
    rig.set("Latch", 0);
    rig.render(quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{60, 62, 60, 70, 60}));
}

TEST_F(PhrasePlayerTest, AChordEndsWithTheKeyThatBroughtIt) {
    load(rig, noteFile(36, 0, 2));
    for (const int interval : {4, 7}) {
        MidiEvent note = midiMessage(MidiEvent::NoteStart, 60, 100);
        note.transposition = interval;
        rig.midi(note);
    }
    rig.render(100);
    EXPECT_EQ(startedNotes(rig), (Numbers{64, 67}));
    rig.noteOff(60);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST_F(PhrasePlayerTest, AnotherPhraseGoesOnAtTheSamePlace) {
    load(rig, noteFile(40, 0, 3));
    load(rig, noteFile(41, 1, 3.5), 1);
    rig.noteOn(36);
    rig.render(quarter / 2);
    rig.choose("CurPhrase", "1");
    rig.render(quarter);
    load(rig, noteFile(42, 2, 3), 1);
    rig.render(quarter);
    EXPECT_EQ(startFrames(rig), (Numbers{0, 24000, 48000}));
    EXPECT_EQ(endFrames(rig), (Numbers{12000, 36000}));
    rig.choose("CurPhrase", "12");
    rig.render(1);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST_F(PhrasePlayerTest, AddsItsBendsToTheWheelsAndTakesThemBack) {
    load(rig, fileOf({{0, 0xB3, 1, 9}, {0, 0xE0, 0, 0}, {1, 0xE0, 0, 112}}));
    rig.midi(MidiEvent::PitchBend, 0, 96);
    rig.render(1);
    const MidiEvent wheel = rig.heard.back().event;
    rig.heard.clear();
    rig.noteOn(36);
    rig.render(2 * quarter);
    rig.noteOff(36);
    ASSERT_EQ(rig.heard.size(), 5u);
    EXPECT_TRUE(rig.heard[0].event.status == 0xB0 && rig.heard[0].event.data2 == 9);
    EXPECT_NEAR(rig.heard[1].event.pitch, -0.5, 1e-3);
    EXPECT_TRUE(rig.heard[2].event.pitch == 1 && rig.heard[2].event.data1 == wheel.data1);
    EXPECT_EQ(rig.heard[4].event.pitch, wheel.pitch);
}

TEST_F(PhrasePlayerTest, LiftsThePedalOfAPhraseThatItLeaves) {
    for (const int slot : {0, 1}) load(rig, fileOf({{0, 0xB0, 64, 127}, {1, 0xB0, 64, 100}, {3, 0xB0, 64, 0}}), slot);
    rig.noteOn(36);
    rig.render(quarter / 2);
    rig.choose("CurPhrase", "1");
    rig.render(quarter);
    rig.noteOff(36);
    EXPECT_EQ(numbersOf(
                  rig.heard, [](auto& heard) { return heard.event.data2; }, MidiController::Sustain),
              (Numbers{127, 0, 100, 0}));
}

TEST_F(DrumPlayerTest, PadsLoopEachFromItsOwnStart) {
    rig.noteOn(47);  // still empty
    rig.noteOff(47);
    load(rig, fileOf({{0, 0x90, 70, 100}, {0, 0xB0, 1, 9}, {1, 0x80, 70, 0}, {9, 0xE0, 0, 0}}));
    load(rig, noteFile(71, 0, 5), 11);
    rig.noteOn(36);
    rig.noteOff(36);
    rig.render(1000);
    rig.noteOn(47);
    rig.noteOn(36);
    rig.noteOn(48);
    rig.render(8 * quarter + 1);
    EXPECT_EQ(startFrames(rig, 70), every(4 * quarter, 3));
    EXPECT_EQ(startFrames(rig, 71), (Numbers{1000, 193000}));
    EXPECT_EQ(startFrames(rig, 48), Numbers{1000});
    EXPECT_TRUE(std::ranges::none_of(rig.heard, [](auto& heard) { return isController(heard.event, 1); }));

    rig.set("Latch", 0);
    rig.choose("TriggerOctave", "C2");  // each release still goes where its key went
    rig.noteOff(47);
    EXPECT_EQ(rig.heldNotes(), 2);
    rig.noteOff(48);
    EXPECT_EQ(rig.heard.back().event.data1, 48);
}

TEST_F(DrumPlayerTest, AKeyThatStartedNoPadEndsNone) {
    load(rig, noteFile(70, 0, 2));
    rig.set("Latch", 0);
    rig.noteOn(36);
    rig.noteOn(48);
    rig.render(100);
    rig.choose("TriggerOctave", "C2");
    rig.noteOff(48);
    EXPECT_EQ(rig.heldNotes(), 1);
}
