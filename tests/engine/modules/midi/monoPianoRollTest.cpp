#include <cmath>
#include <random>

#include "engine/modules/midi/pianoRoll/PhraseEditor.h"
#include "engine/patterns/patternModels.h"
#include "engine/patterns/randomizing.h"
#include "engine/patterns/sequenceFile.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;
using namespace Zov::N4::pianoRoll;

namespace {

using Command = EditCommand;
constexpr int quarter = 24000;

struct PianoRoll : testing::Test {
    static Phrase phraseOf(std::initializer_list<Note> notes, Loop loop = {0, 4}) { return {loop, notes}; }
    void load(std::initializer_list<Note> notes, Loop loop = {0, 4}, int slot = 0) {
        ASSERT_TRUE(setImage(*rig, 27 + slot, phraseOf(notes, loop).image()));
    }
    void loadSteps(int count, float grid, int slot = 0) {
        Phrase phrase = phraseOf({});
        for (int i = 0; i < count; ++i) phrase.notes.push_back({static_cast<float>(i) * grid, grid, i % 5});
        setImage(*rig, 27 + slot, phrase.image());
    }
    Phrase phrase(int slot = 0) { return Phrase::read(imageAt(*rig, 27 + slot)).value(); }
    // As "start/length:pitch".
    std::string notes(int slot = 0) {
        std::ostringstream text;
        text.precision(3);
        for (const Note& note : phrase(slot).notes)
            text << note.start << '/' << note.length << ':' << note.pitch << ' ';
        return text.str();
    }
    void edit(int code, int a = 0, int b = 0, int c = 0) { tell(*rig, 78, Command{code, a, b, c}); }
    auto& undoModel() { return modelAt<NewUndoableSequencerDataModel>(*rig, 93); }

    RunningModule rig{"MonoPianoRoll"};
};

}  // namespace

TEST_F(PianoRoll, EndsNotesJustBeforeTheNextOrJustInsideAGlide) {
    load({{0, 0.5f},
          {1, 1, 0, 0.5f, 0, -1, 0.3f, 0.2f},
          {.start = 2, .length = 0.5f, .pitch = 3, .flags = Note::Glide},
          {3.5f, 1}});
    rig.noteOn(36);
    rig.render(4 * quarter + 1, 100);
    EXPECT_EQ(startFrames(rig), (Numbers{0, 24000, 48000, 84000, 96000}));
    EXPECT_EQ(endFrames(rig), (Numbers{11995, 48010, 59995, 95995}));
    const MidiEvent second = rig.noteStarts()[1].event;
    EXPECT_TRUE(second.data2 == 63 && second.pan == 0 && second.cutoff == 0.3f && second.decay == 0.2f);
    EXPECT_EQ(std::ranges::find_if(rig.heard, [](auto& heard) { return isController(heard.event, 84); })->frame, 48000);

    rig.noteOff(36);
    rig.render(1);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST_F(PianoRoll, StartsAtTheSongsPlaceAndFollowsIt) {
    load({{4, 1, 4}, {5, 1, 5}, {6, 1, 6}, {7, 1, 7}}, {4, 8});
    rig.choose("Speed", "1/2 Note");
    rig.jumpTo(0.505);  // a key that comes a little late still has its note
    rig.noteOn(36);
    rig.render(quarter / 2);
    EXPECT_NEAR(rig.noteStarts()[0].event.start, -0.005, 1e-6);
    EXPECT_EQ(rig.noteStarts()[1].event.start, 0);
    EXPECT_NEAR(*ask<float>(*rig, SequencerKey::Position), 2.01, 1e-5);
    EXPECT_NEAR(*ask<int>(*rig, SequencerKey::FramesLeft), 23880, 1);
    EXPECT_EQ(ask<int>(*rig, SequencerKey::Beat), 2);
    rig.jumpTo(-0.5);
    rig.render(quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{53, 54, 55, 52}));
    EXPECT_EQ(startFrames(rig), (Numbers{0, 11880, 12000, 24000}));
}

TEST_F(PianoRoll, KeysChooseTransposeOrPlay) {
    loadSteps(4, 1);
    load({{0, 1, 20}, {1, 1, 21}, {2, 1, 22}, {3, 1, 23}}, {0, 4}, 1);
    rig.choose("NoteRange", "Transpose Phrase");
    rig.choose("Scale", "C");
    rig.noteOn(36);
    rig.render(quarter / 2);
    rig.noteOn(67);
    rig.noteOff(36);  // the other key holds it
    rig.render(quarter);
    rig.noteOn(37);
    rig.render(quarter);
    rig.choose("NoteRange", "Play Notes");
    rig.noteOn(90);
    rig.render(quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{48, 57, 77, 90, 71}));
    EXPECT_EQ(rig->getParameter(rig.indexOf("ViewPhrase")), 1.0f / 11);

    // A key on the second channel changes the phrase without a look at the song.
    rig.stream.setPosition(1);
    rig.midi(0x91, 36, 100);
    EXPECT_NEAR(*ask<float>(*rig, 80), 3.5, 1e-4);
}

TEST_F(PianoRoll, RecordingEndsATransposition) {
    load({{0, 1}});
    rig.choose("NoteRange", "Transpose Phrase");
    rig.noteOn(65);
    rig.poll();
    const Image before = imageAt(*rig, 79);
    ReportedKeys reported(*rig);
    tell(*rig, SequencerKey::Record, true);
    rig.poll();
    EXPECT_NE(imageAt(*rig, 79), before);
    EXPECT_TRUE(reported.take(SequencerKey::ViewChanged));
}

TEST_F(PianoRoll, TakesUpALongNoteAndBendsIt) {
    load({{0, 4, 127}});
    rig.choose("NoteRange", "Transpose Phrase");
    rig.jumpTo(1.5);
    rig.noteOn(36);
    rig.render(quarter);
    rig.noteOn(62);
    EXPECT_TRUE(rig.heard.back().event.status == MidiEvent::Retune && rig.heard.back().event.pitch == 2);
    EXPECT_EQ((ask<std::array<int, 2>>(*rig, 91)), (std::array{0, 175}));
    rig.render(2 * quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{175, 177}));
    EXPECT_EQ(rig.noteStarts()[0].event.start, -1.5f);
}

TEST_F(PianoRoll, AKeyTakesUpTheLongNoteInWhichItComes) {
    load({{0, 4}, {4, 3.5f, 7}}, {0, 8});
    const std::pair<double, Numbers> cases[] = {
        {0.03, {48, 55}}, {3.9, {55}}, {4.5, {55, 48}}, {7.45, {48}}, {7.6, {48}},
    };
    for (const auto& [position, expected] : cases) {
        rig.noteOff(36);
        rig.render(1);
        rig.heard.clear();
        rig.jumpTo(position);
        rig.noteOn(36);
        rig.render(4 * quarter);
        EXPECT_EQ(startedNotes(rig), expected) << position;
    }
}

TEST_F(PianoRoll, EditsNeitherLoseNorRepeatNotes) {
    for (const char* groove : {"1/16 Sw", "1/4 Sw", "Ahead", "Random"}) {
        rig.reset();
        rig.jumpTo(0);
        loadSteps(16, 0.25f);
        rig.choose("GrooveMode", groove);
        rig.heard.clear();
        rig.noteOn(36);
        for (int done = 0; done < 8 * quarter; done += 500) {
            loadSteps(16, 0.25f);
            rig.render(500);
        }
        EXPECT_EQ(rig.noteStarts().size(), 32u) << groove;
        for (const HeardEvent& heard : rig.noteStarts()) EXPECT_EQ(heard.event.start, 0) << groove;
    }
}

TEST_F(PianoRoll, ANoteWithoutLengthStillEnds) {
    load({{1, 0}});
    rig.noteOn(36);
    rig.render(2 * quarter);
    EXPECT_EQ(endFrames(rig), Numbers{24001});
}

TEST_F(PianoRoll, IsHeldByKeysLatchOrTheEditor) {
    loadSteps(4, 1);
    ReportedKeys reported(*rig);
    const auto runs = [&] {
        rig.render(64);
        return transportOf(*rig).running == 1;
    };
    tell(*rig, SequencerKey::Play);
    EXPECT_TRUE(runs());
    rig.noteOn(36);
    rig.noteOff(36);
    tell(*rig, SequencerKey::Release);
    EXPECT_TRUE(runs());
    EXPECT_EQ(transportOf(*rig).hold, TransportDisplay::Held);
    tell(*rig, SequencerKey::Stop);
    EXPECT_FALSE(runs());
    EXPECT_FALSE(reported.take(SequencerKey::Transport)) << "only the poll tells";
    rig.poll();
    EXPECT_TRUE(reported.take(SequencerKey::Transport));

    tell(*rig, SequencerKey::Pattern, 0);
    tell(*rig, SequencerKey::PreRender, true);
    EXPECT_FALSE(runs());
    tell(*rig, 76, 0.0f);
    tell(*rig, SequencerKey::PreRender, false);
    EXPECT_TRUE(ask<float>(*rig, SequencerKey::Position));
    tell(*rig, SequencerKey::Release);
    EXPECT_FALSE(runs());

    // A patch that was disabled under a key doesn't spoil the latch.
    rig.set("Latch", 1);
    rig.noteOn(36);
    rig->patchDisabled();
    EXPECT_FALSE(runs());
    rig.noteOff(36);
    rig.noteOn(36);
    rig.noteOff(36);
    EXPECT_TRUE(runs());
    rig.set("Active", 0);
    rig.noteOn(70);
    EXPECT_FALSE(runs());
    EXPECT_EQ(rig.heldNotes(), 1);
}

TEST_F(PianoRoll, RecordsOverWhatPassesUnderAKey) {
    load({{1.5f, 0.5f, 1}, {3, 0.5f, 2}});
    rig.noteOn(36);
    tell(*rig, SequencerKey::Record, true);
    rig.render(quarter + 100);
    rig.noteOn(60, 127);
    rig.render(quarter / 4);
    rig.poll();
    rig.render(quarter / 2);
    rig.poll();
    EXPECT_EQ(notes(), "1/0.75:12 3/0.5:2 ");
    rig.noteOn(62);
    rig.noteOff(60);
    rig.render(quarter / 2);
    rig.noteOff(62);
    EXPECT_EQ(notes(), "1/0.75:12 1.75/0.5:14 3/0.5:2 ");
    EXPECT_EQ(phrase().notes[1].flags, Note::Glide);
    rig.render(3 * quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{60, 62, 50, 60}));

    tell(*rig, SequencerKey::Record, false);
    rig.render(64);
    EXPECT_EQ(rig.heldNotes(), 0);
    undoModel().undo();
    EXPECT_EQ(notes(), "1.5/0.5:1 3/0.5:2 ");
}

TEST_F(PianoRoll, RecordingStartsAnEmptyPhrase) {
    tell(*rig, SequencerKey::Record, true);
    rig.jumpTo(7.1);
    rig.noteOn(50);
    rig.render(2 * quarter);
    rig.noteOff(50);
    EXPECT_EQ(notes(), "7/1:2 ") << "held over the loop's end";
    rig.render(7 * quarter);
    EXPECT_EQ(startFrames(rig), (Numbers{0, 8 * quarter}));

    rig.noteOn(52);
    rig.render(9 * quarter);
    rig.noteOff(52);
    EXPECT_EQ(notes(), "0/8:4 ") << "held through the whole loop and beyond";
}

TEST_F(PianoRoll, AKeyThatComesALittleEarlyIsRecordedOnItsBeat) {
    load({{5, 1}}, {0, 8});
    rig.noteOn(36);
    tell(*rig, SequencerKey::Record, true);
    for (const int beat : {1, 8}) {
        rig.render(beat * quarter - 300 - static_cast<int>(rig.now));
        rig.noteOn(60 + beat);
        rig.render(quarter);
        rig.noteOff(60 + beat);
    }
    EXPECT_EQ(notes(), "0/1:20 1/1:13 5/1:0 ");
    rig.render(8 * quarter);
    EXPECT_EQ(startFrames(rig),
              (Numbers{quarter - 300, 5 * quarter, 8 * quarter - 300, 9 * quarter, 13 * quarter, 16 * quarter}));
}

TEST_F(PianoRoll, CommandsKeepOneVoice) {
    const struct {
        std::vector<Command> commands;
        const char* expected;
    } cases[] = {
        {{{Command::Insert, 4, 9, 0}}, "0.5/0.5:0 1/0.25:9 2/1:1 3/1:6 "},
        {{{Command::Insert, 8, 9, 0}}, "0.5/1:0 2/0.25:9 3/1:6 "},
        {{{Command::Insert, 7, 9, 0}, {Command::Delete, 0, 0, 0}}, "1.75/0.25:9 2/1:1 3/1:6 "},
        {{{Command::Resize, 0, 10, 0}}, "0.5/2:0 3/1:6 "},
        {{{Command::Resize, 0, 2, 0}, {Command::Resize, 2, 99, 0}}, "0.5/1:0 2/1:1 3/13:6 "},
        {{{Command::Move, 2, 0, 7}}, "0/1:7 2/1:1 "},
        {{{Command::BeginDrag, 2, 0, 0}, {Command::Move, 2, 0, 7}, {Command::Move, 2, 20, 7}}, "0.5/1:0 2/1:1 5/1:7 "},
        {{{Command::BeginDrag, 2, 0, 0}, {Command::Move, 2, 0, 7}, {Command::CancelDrag, 0, 0, 0}},
         "0.5/1:0 2/1:1 3/1:6 "},
        {{{Command::Duplicate, 16, 3, 1}}, "0.5/1:0 2/1:1 3/1:6 4/1:3 "},
        {{{Command::Delete, 3, 0, 0}, {Command::Move, -1, 0, 0}, {Command::Insert, -1, 0, 0}}, "0.5/1:0 2/1:1 3/1:6 "},
        {{{Command::Operate, Command::SnapToMajor, 0, 0}}, "0.5/1:0 2/1:0 3/1:7 "},
        {{{Command::Operate, Command::OctaveDown, 0, 0}}, "0.5/1:0 2/1:0 3/1:0 "},
        {{{Command::Copy, 0, 0, 0}, {Command::Clear, 0, 0, 0}, {Command::Paste, 0, 0, 0}}, "0.5/1:0 2/1:1 3/1:6 "},
        {{{Command::Operate, Command::SetAllLengths, 0, 0}}, "0.5/0.25:0 2/0.25:1 3/0.25:6 "},
        {{{Command::Clear, 0, 0, 0}, {Command::Operate, Command::Revert, 0, 0}}, "0.5/1:0 2/1:1 3/1:6 "},
    };
    for (const auto& c : cases) {
        load({{0.5f, 1, 0}, {2, 1, 1}, {3, 1, 6}});
        for (const Command& command : c.commands) tell(*rig, 78, command);
        edit(Command::EndDrag);
        EXPECT_EQ(notes(), c.expected) << "case " << &c - cases;
    }

    load({{7, 3, 5}, {10, 1, 6}}, {0, 16});
    edit(Command::Operate, Command::CopyBars);
    edit(Command::Insert, 36, 7);
    edit(Command::Operate, Command::PasteBars);
    EXPECT_EQ(notes(), "7/3:5 10/1:6 ");
}

TEST_F(PianoRoll, AnImportedBassLineKeepsItsIntervals) {
    setImage(*rig, 65, fileOf({{0, 0x90, 40, 100}, {1, 0x80, 40, 0}, {1, 0x90, 47, 100}, {2, 0x80, 47, 0}}));
    for (const auto& [operation, expected] : {std::pair{Command::OctaveDown, "0/1:-20 1/1:-13 "},
                                              {Command::OctaveUp, "0/1:-8 1/1:-1 "},
                                              {Command::OctaveUp, "0/1:4 1/1:11 "},
                                              {Command::OctaveDown, "0/1:-8 1/1:-1 "},
                                              {Command::ApplyTransposition, "0/1:-8 1/1:-1 "}}) {
        edit(Command::Operate, operation);
        EXPECT_EQ(notes(), expected);
    }
}

TEST_F(PianoRoll, AuditionsOneNoteAtATime) {
    for (const int pitch : {5, -3}) {
        edit(Command::Audition, pitch);
        rig.render(100);
        EXPECT_EQ(rig.heldNotes(), 1);
    }
    EXPECT_EQ(startedNotes(rig), (Numbers{53, 45}));
    edit(Command::EndAudition);
    rig.render(100);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST_F(PianoRoll, TripletsFitSideBySide) {
    rig.choose("Grid", "1/16T");
    for (int step = 47; step >= 0; --step) edit(Command::Insert, step, 0);
    EXPECT_EQ(phrase().count(), 48);
    for (int step = 48; step < 96; ++step) edit(Command::Insert, step, 0);
    EXPECT_EQ(phrase().count(), 64);

    for (int step = 0; step < 93; ++step) {
        edit(Command::Clear);
        edit(Command::Insert, step, 0);
        edit(Command::Resize, 0, step + 2);
        edit(Command::Insert, step + 1, 0);
        ASSERT_EQ(phrase().count(), 2) << step;
    }
}

TEST_F(PianoRoll, ShowsAndEditsLanes) {
    load({{0, 1, 1}, {1, 1, 2}});
    const auto lanes = [&] {
        const auto& view = modelAt<MonoPianoRollView>(*rig, 79);
        return Numbers(view.laneValues, view.laneValues + view.count);
    };
    edit(Command::SetLane, 0, 53);
    EXPECT_EQ(lanes(), (Numbers{53, 100}));
    edit(Command::DragLane, 0, 33, Command::AllNotes);
    edit(Command::DragLane, 1, 34, Command::Fine);
    EXPECT_EQ(lanes(), (Numbers{33, 81}));
    rig.choose("ViewPage", "Pan");
    edit(Command::SetLane, 1, 0);
    EXPECT_NEAR(phrase().notes[1].pan, -0.84, 1e-6);
    edit(Command::Operate, Command::InvertLane);
    EXPECT_EQ(lanes(), (Numbers{50, 92}));
    rig.choose("ViewPage", "Glide");
    edit(Command::ToggleGlide);
    EXPECT_EQ(lanes(), (Numbers{2, 100}));
    edit(Command::DragLane, 1, 10);
    EXPECT_EQ(lanes(), (Numbers{2, 2}));
    rig.choose("ViewPage", "Pan");
    edit(Command::DragLane, 1, 100);
    EXPECT_EQ(lanes(), (Numbers{50, 100}));

    tell(*rig, 63);
    rig.poll();
    EXPECT_EQ(lanes(), (Numbers{33, 81}));
    EXPECT_EQ(rig->getParameter(rig.indexOf("ViewKey")), 63.0f / 64);
}

TEST_F(PianoRoll, ADragStaysWithItsPhraseAndUndoFindsWhatWasLoaded) {
    edit(Command::Insert, 0, 1);
    load({{1, 1, 2}});
    load({{2, 1, 3}}, {0, 4}, 1);
    edit(Command::BeginDrag, 0);
    edit(Command::Move, 0, 1, 2);
    rig.noteOn(37);
    edit(Command::Move, 0, 2, 2);
    edit(Command::EndDrag);
    EXPECT_EQ(notes(0) + notes(1), "0.5/1:2 2/1:3 ");
    rig.set("ViewPhrase", 0);
    undoModel().undo();
    EXPECT_EQ(notes(), "1/1:2 ");
    undoModel().redo();
    EXPECT_EQ(notes(), "0.5/1:2 ");
}

TEST_F(PianoRoll, GeneratesFromThePhraseBeforeTheFirstGeneration) {
    loadSteps(8, 0.5f);
    rig.set("RandDepth", 1);
    rig.set("RandParamLev", 1);
    std::vector<Image> results;
    for (int i = 0; i < 14; ++i) {
        edit(Command::Generate);
        results.push_back(imageAt(*rig, 27));
    }
    int undos = 0;
    for (; *ask<int>(*rig, 92) & 1; ++undos) {
        edit(Command::UndoGenerate);
        EXPECT_EQ(imageAt(*rig, 27), results[12 - undos]);
        EXPECT_NE(imageAt(*rig, 27), results.back());
    }
    EXPECT_EQ(undos, 9);
}

TEST(PianoRollGenerator, AlwaysGivesOneVoiceWithinTheLoop) {
    Noise noise;
    std::minstd_rand random(1);
    int changed = 0;
    for (int round = 0; round < 3000; ++round) {
        const double grid = editGrids[round % 4];
        Phrase model{{0, static_cast<float>(1 + random() % 16)}, {}};
        for (int i = 1 + static_cast<int>(random() % 40); i > 0; --i)
            model.insert({static_cast<float>(static_cast<int>(random() % 1000 * model.loop.end / 1000 / grid) * grid),
                          static_cast<float>(grid), static_cast<int>(random() % 30) - 5},
                         grid);
        Phrase result = model;
        randomizePhrase(result, {static_cast<float>(round % 3) / 2, true, false, false, false, false, false}, grid,
                        noise);
        ASSERT_TRUE(result.count() > 0 && result.count() <= model.count());
        ASSERT_LT(result.notes.back().start, model.loop.end);
        for (int i = 1; i < result.count(); ++i) ASSERT_LE(result.notes[i - 1].end(), result.notes[i].start + slack);
        changed += result.image() != model.image();
    }
    EXPECT_GT(changed, 2500);
}

TEST(PianoRollGenerator, KeepsABassLineInItsOctave) {
    const auto fitted = [](int octaves) {
        std::vector<Note> fresh(4), model(3);
        for (int i = 0; i < 4; ++i) fresh[i].pitch = 5 * i;
        for (int i = 0; i < 3; ++i) model[i].pitch = 12 * octaves - 20 + 7 * i;
        Noise noise;
        fitToKey(fresh, model, noise);
        Numbers pitches;
        for (const Note& note : fresh) pitches.push_back(note.pitch - 12 * octaves);
        return pitches;
    };
    EXPECT_EQ(fitted(0), fitted(2));
}

TEST_F(PianoRoll, ComesBackFromItsOwnFile) {
    load({{4.5f, 0.25f, 3, 1, 0, -0.5f, 0.25f, 0.75f, Note::Glide}, {6, 1, 90}, {7, 1, 5}}, {0, 8});
    const Image file = imageAt(*rig, 85), lanes = imageAt(*rig, 71);
    Phrase expected = phrase();
    expected.notes.erase(expected.notes.begin() + 1);  // above 127
    setImage(*rig, 71, lanes);
    EXPECT_TRUE(setImage(*rig, 66, file));
    EXPECT_EQ(imageAt(*rig, 38), expected.image());

    setImage(*rig, 65, file);  // as a stranger's
    EXPECT_EQ(notes(), "0.5/0.25:3 3/1:5 ");
    EXPECT_EQ(phrase().loop.end, 4);
    EXPECT_FALSE(setImage(*rig, 65, lanes));
    EXPECT_EQ(phrase().count(), 2);

    MidiFileWriter writer = beginSequenceFile("Triplets", 120);
    EXPECT_FALSE(setImage(*rig, 66, finishSequenceFile(writer))) << "has no notes";
    EXPECT_EQ(phrase().count(), 2);
    for (const int status : {0x90, 0x80, 0x90, 0x80}) {
        writer.advance(0.32);
        writer.writeEvent(status, 40, 100);
    }
    setImage(*rig, 65, finishSequenceFile(writer));
    EXPECT_EQ(notes(), "0.333/0.333:-8 1/0.333:-8 ");

    std::vector<TimedMessage> triads;
    for (int i = 0; i < 96; ++i) triads.push_back({i / 3 * 0.5, 0x90, 60 + i % 3 * 4, 100});
    setImage(*rig, 65, fileOf(triads));
    EXPECT_EQ(phrase().count(), 32) << "one note of each chord, to the end";
}

TEST_F(PianoRoll, ImportsEachBarThatIsPlayed) {
    const struct {
        std::vector<TimedMessage> file;
        const char* expected;
        float loopEnd;
    } cases[] = {
        {{{0, 0x90, 60, 99}, {1, 0x80, 60, 0}, {4, 0x90, 62, 99}, {8, 0x80, 62, 0}}, "0/1:12 4/4:14 ", 8},
        {{{0, 0x90, 60, 99}, {1, 0x80, 60, 0}, {4, 0x90, 62, 99}, {4.25, 0x80, 62, 0}}, "0/1:12 ", 4},
        {{{0, 0x90, 60, 99}, {1, 0x80, 60, 0}, {6, 0x90, 62, 99}, {10, 0x80, 62, 0}}, "0/1:12 6/2:14 ", 8},
        {{{3.98, 0x90, 60, 99}, {5, 0x80, 60, 0}, {6, 0x90, 62, 99}, {7, 0x80, 62, 0}}, "0/1:12 2/1:14 ", 4},
        {{{0, 0x90, 60, 99}, {1, 0x80, 60, 0}, {3.98, 0x90, 62, 99}, {7.9, 0x80, 62, 0}}, "0/1:12 4/3.88:14 ", 8},
        {{{0, 0x90, 60, 99}, {8, 0x80, 60, 0}, {8, 0x90, 62, 99}, {16, 0x80, 62, 0}}, "0/8:12 8/8:14 ", 16},
        {{{0, 0x90, 36, 99}, {1, 0x90, 60, 99}, {2, 0x80, 60, 0}, {16, 0x80, 36, 0}}, "0/1:-12 1/1:12 ", 4},
    };
    for (const auto& c : cases) {
        EXPECT_TRUE(setImage(*rig, 65, fileOf(c.file)));
        EXPECT_EQ(notes(), c.expected);
        EXPECT_EQ(phrase().loop.end, c.loopEnd) << "case " << &c - cases;
    }
}

TEST_F(PianoRoll, TakesOnlySoundData) {
    EXPECT_EQ(imageAt(*rig, 27), phraseOf({}, {0, 8}).image());
    load({{1, 1}});
    const Image sound = imageAt(*rig, 27);
    EXPECT_FALSE(setImage(*rig, 27, ImageView(sound).first(sound.size() - 1)));
    EXPECT_FALSE(setImage(*rig, 27, phraseOf({}, {2, 2}).image()));
    EXPECT_FALSE(setImage(*rig, 27, phraseOf({{NAN, 1}}).image()));
    EXPECT_EQ(imageAt(*rig, 27), sound);

    tell(*rig, 89, 1.0f);
    tell(*rig, 88, 0.03f);
    EXPECT_TRUE(phrase().loop.start == 3 && phrase().loop.end == 4);
    for (const auto& [length, expected] : {std::pair(9.0f, "0/12:12 "), {8.3f, "0/8:12 "}, {40, "0/16:12 "}}) {
        tell(*rig, 90, length);
        EXPECT_EQ(notes(11), expected);
    }
    tell(*rig, SequencerKey::Scale, ScaleMessage{1, 9});
    EXPECT_EQ(rig->getParameter(rig.indexOf("Scale")), 20.0f / 24);
    tell(*rig, 40, std::string("Verse"));
    rig.load(rig.save());
    EXPECT_EQ(askText(*rig, 40), "Verse");
}
