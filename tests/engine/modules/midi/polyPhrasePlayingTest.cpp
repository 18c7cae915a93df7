#include <cmath>
#include <map>
#include <random>
#include <thread>

#include "engine/core/XmlElement.h"
#include "engine/modules/midi/polyPhrase/PlayedPhrase.h"
#include "tests/engine/modules/midi/polyPhraseRig.h"

using namespace Zov::N4;
using namespace Zov::N4::polyPhrase;

namespace {

struct PolyPhrasePlaying : PolyPhraseRig {
    void restart() {
        rig.noteOff(36);
        rig.render(1);
        rig.jumpTo(0);
        rig.heard.clear();
        rig.now = 0;
        rig.noteOn(36);
    }
    bool runs() { return transportOf(*rig).running == 1; }
    void pedal(int value) { rig.midi(MidiEvent::Controller, MidiController::Sustain, value); }
};

}  // namespace

TEST_F(PolyPhrasePlaying, EndsNotesJustBeforeTheNextOrJustInsideASlide) {
    load({{0, 1}, {1, 2, 3, 0.5f, 0.2f, 0.3f, 0.4f, Note::Slide}, {.start = 2, .flags = Note::Muted}, {3, 0.5f}});
    rig.noteOn(36);
    rig.render(4 * quarter, 100);
    EXPECT_EQ(startFrames(rig), (Numbers{0, 24000, 72000}));
    EXPECT_EQ(endFrames(rig), (Numbers{24010, 71995, 83995}));
    const MidiEvent second = rig.noteStarts()[1].event;
    EXPECT_TRUE(second.data2 == 63 && second.pan == 0.2f && second.cutoff == 0.3f && second.decay == 0.4f);
    EXPECT_EQ(std::ranges::find_if(rig.heard, [](auto& heard) { return isController(heard.event, 84); })->frame, 24000);

    load({{1, 0.5f}, {3, 1.5f, 1}, {3, 3, 2}});  // the last would ring into the next pass's first note
    restart();
    rig.render(5 * quarter);
    EXPECT_EQ(endFrames(rig), (Numbers{35995, 95995, 107995}));
}

TEST_F(PolyPhrasePlaying, ALoopBeginsAtItsStartAndALateKeyHasItsChord) {
    load({{3, 2, 1}, {4, 1, 4}, {4, 1, 5}, {7, 1, 7}}, {4, 8});
    rig.choose("Sync", "1/16");
    rig.jumpTo(0.01);
    rig.noteOn(36);
    rig.render(quarter);
    ASSERT_EQ(startedNotes(rig), (Numbers{52, 53}));
    for (const HeardEvent& heard : rig.noteStarts()) EXPECT_NEAR(heard.event.start, -0.01, 1e-6);

    rig.choose("NoteRepeat", "1/8");  // the repeats of the note before the loop reach into it
    restart();
    rig.render(4 * quarter + 1);
    EXPECT_EQ(startFrames(rig, 49), (Numbers{0, 12000, 96000}));
}

TEST_F(PolyPhrasePlaying, KeysTransposeWithinTheScaleAndALateOneReplacesTheChord) {
    load({{0, 1, 0}, {0, 1, 4}, {1, 1, 0}, {1, 1, 4}});
    rig.choose("Scale", "C");
    rig.noteOn(36);
    rig.render(200);
    rig.noteOn(62);
    rig.render(200);
    EXPECT_EQ(rig.heldNotes(), 2);
    rig.noteOff(36);
    rig.noteOn(55);
    rig.render(quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{48, 52, 50, 53, 43, 47, 43, 47}));
    EXPECT_EQ(askText(*rig, 83), "G");
    EXPECT_EQ(ask<int>(*rig, 85), 7);
    EXPECT_EQ(model().soundingCells(), (Numbers{2, 3}));
    EXPECT_EQ((ask<std::array<int, 2>>(*rig, 78)), (std::array{3, 43}));
    const auto lit = ask<std::array<int, 52>>(*rig, DataKey::Activity).value();
    EXPECT_TRUE(lit[32] && lit[35] && lit[48] && lit[51] && std::ranges::count(lit, 1) == 8);

    rig.choose("NoteRange", "Play Notes");  // no trigger key holds it any more
    rig.noteOn(70);
    rig.render(1);
    EXPECT_FALSE(runs());
    EXPECT_EQ(startedNotes(rig).back(), 70);
}

TEST_F(PolyPhrasePlaying, ALongChordIsTakenUpAndThenBent) {
    load({{0, 4, 7}});
    rig.choose("Speed", "1/2 Note");
    rig.jumpTo(0.5);
    rig.noteOn(36);
    rig.noteOn(62);  // nothing sounds yet that could be bent
    rig.render(100);
    rig.noteOn(65);
    EXPECT_TRUE(rig.heard.back().event.status == MidiEvent::Retune && rig.heard.back().event.pitch == 3);
    rig.render(2 * quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{57, 60}));
    EXPECT_NEAR(rig.noteStarts()[0].event.start, -0.5, 1e-6);
}

TEST_F(PolyPhrasePlaying, AKeyTakesUpTheLongNotesInWhichItComes) {
    const struct {
        std::vector<Note> notes;
        double position;
        Numbers expected;
    } cases[] = {
        {{{0, 4}, {0, 4, 7}}, 0.03, {48, 55}},
        {{{0, 4}, {0.02f, 4, 7}}, 0.035, {48, 55}},
        {{{0, 4}, {0, 1, 7}}, 1.5, {48}},
        {{{0, 4}}, 3.9, {48}},  // it came early for the next pass
    };
    for (const auto& c : cases) {
        load(c.notes);
        rig.noteOff(36);
        rig.render(1);
        rig.heard.clear();
        rig.jumpTo(c.position);
        rig.noteOn(36);
        rig.render(quarter);
        EXPECT_EQ(startedNotes(rig), c.expected) << c.position;
    }
}

TEST_F(PolyPhrasePlaying, ThePedalHoldsAndKeysHoldUnderIt) {
    pedal(127);
    rig.noteOn(36);
    pedal(0);
    rig.render(100);
    EXPECT_TRUE(runs());
    pedal(101);
    rig.noteOff(36);
    rig.render(100);
    EXPECT_TRUE(runs() && transportOf(*rig).hold == TransportDisplay::Held);
    pedal(100);
    EXPECT_FALSE(runs());
    const auto pedals = [&] {
        return std::ranges::count_if(rig.heard, [](auto& h) { return isController(h.event, 64); });
    };
    EXPECT_EQ(pedals(), 0);

    slots().selectPattern(0, 0);  // a pad that goes up under the pedal holds nothing after it
    rig.render(100);
    pedal(127);
    slots().releasePatternPad();
    rig.render(100);
    EXPECT_TRUE(runs());
    pedal(0);
    EXPECT_FALSE(runs());

    rig.set("Active", 0);
    pedal(127);
    rig.set("Active", 1);
    pedal(0);
    EXPECT_EQ(pedals(), 2);

    tell(*rig, 66);
    rig.render(100);
    EXPECT_TRUE(runs());
    tell(*rig, 67);
    rig.render(100);
    EXPECT_TRUE(!runs() && transportOf(*rig).recording == 0);
}

TEST_F(PolyPhrasePlaying, ShapesVelocities) {
    struct Case {
        std::map<std::string, float> values;
        Numbers expected;
    };
    // Of notes with 95 on the first four eighths.
    const Case cases[] = {
        {{{"Dynamics", 0}}, {63, 63, 63, 63}},
        {{{"Dynamics", 0.501f}}, {126, 126, 126, 126}},
        {{{"VeloOffset", 0}}, {1, 1, 1, 1}},
        {{{"VeloOffset", 0.25f}, {"Accentuate", 1}}, {59, 16, 16, 16}},
        {{{"Accentuate", 1}, {"AccentuateMode", 0.4f}}, {127, 50, 127, 50}},
        {{{"Accentuate", 1}, {"AccentuateMode", 0.8f}}, {50, 50, 127, 50}},
        {{{"Accentuate", 1}, {"AccentuateMode", 1}}, {50, 127, 50, 127}},
        {{{"NoteRepeatModeDepth", 1}}, {95, 63, 21}},
        {{{"NoteRepeatModeDepth", 1}, {"NoteRepeatMode", 0}}, {95, 95, 95, 95}},
        {{{"NoteRepeatModeDepth", 1}, {"NoteRepeatMode", 0.5f}}, {31, 63, 95}},
        {{{"NoteRepeatModeDepth", 0.5f}, {"NoteRepeatMode", 0.5f}}, {47, 63, 79, 95}},
        {{{"NoteRepeatModeDepth", 1}, {"NoteRepeatMode", 0.75f}}, {19, 95, 19, 95}},
        {{{"NoteRepeatModeDepth", 1}, {"NoteRepeatMode", 1}}, {95, 19, 95, 19}},
    };
    for (const Case& test : cases) {
        RunningModule own("PolyPhraseSeq");
        setImage(*own, 19, PolyPhrase{{0, 4}, {{0, 2, 0, 0.75f}}}.image());
        own.choose("NoteRepeat", "1/8");
        for (const auto& [key, value] : test.values) own.set(key, value);
        own.noteOn(36);
        own.render(3 * quarter);
        EXPECT_EQ(velocities(own), test.expected) << &test - cases;
    }
}

TEST_F(PolyPhrasePlaying, RepeatsAndCutsNotesAsTheyPlay) {
    load({{0.1f, 0.5f}, {1, 0.2f}, {2, 1}});
    rig.choose("NoteRepeat", "1/16");
    rig.noteOn(36);
    rig.render(2 * quarter + 100);
    rig.choose("NoteRepeat", "Off");
    rig.choose("MaxNoteLength", "1/32");
    model().addCell(0, 3, 0);
    rig.render(2 * quarter - 100);
    EXPECT_EQ(startFrames(rig), (Numbers{2400, 6000, 24000, 48000, 72000}));
    EXPECT_EQ(endFrames(rig), (Numbers{5995, 14395, 28795, 53995, 74995}));

    load({{0, 16, 0}, {0, 16, 1}, {0, 16, 2}, {0, 16, 3}, {0, 16, 4}, {0, 16, 5}}, {0, 16});
    rig.choose("NoteRepeat", "1/32T");
    restart();
    rig.render(16 * quarter);
    EXPECT_EQ(rig.noteStarts().size(), 1152u);
}

TEST(PlayedPhrase, FindsTheRepeatsThatWritingThemAllOutGives) {
    std::minstd_rand random(1);
    for (int round = 0; round < 200; ++round) {
        const RepeatSettings settings{std::array{1.0 / 12, 0.25, 1.0 / 3, 2.0, RepeatSettings::off}[round % 5]};
        const auto time = [&](int limit) { return static_cast<float>(random() % (48 * limit)) / 48; };
        PolyPhrase phrase{{static_cast<float>(round % 3), 8}};
        for (int i = 0; i < 20; ++i) phrase.notes.push_back({i % 2 ? time(9) : std::floor(time(9)), time(3), i});
        phrase.sort();

        using Hit = std::tuple<double, int, double>;
        std::vector<Hit> expected, found;
        for (int i = 0; i < phrase.count(); ++i) {
            const Note& note = phrase.notes[i];
            const double step = settings.interval, line = std::trunc(note.start / step + 0.5);
            const double count = note.length > step ? std::trunc(note.end() / step + 0.5) - line : 0;
            if (count < 2) expected.emplace_back(note.start, i, note.end());
            for (int l = 0; count >= 2 && l < count; ++l)
                expected.emplace_back(l ? (line + l) * step : note.start, i,
                                      l + 1 < count ? (line + l + 1) * step : note.end());
        }
        std::erase_if(expected, [&](const Hit& hit) { return !phrase.loop.contains(std::get<0>(hit)); });
        std::ranges::sort(expected);
        const PlayedPhrase played(phrase);
        for (auto step = played.first(settings); step; step = played.after(*step, settings))
            found.emplace_back(step->start, step->index, step->end);
        ASSERT_EQ(found, expected) << round;
    }
}

TEST_F(PolyPhrasePlaying, EditsNeitherRepeatNorLoseNotes) {
    std::vector<Note> chords;
    for (int i = 0; i < 48; ++i) chords.push_back({static_cast<float>(i / 3) / 4, 0.2f, 10 + i % 3});
    for (const char* groove : {"Master", "1/16 Sw", "Random"}) {
        load(chords);
        rig.choose("GrooveMode", groove);
        restart();
        for (int block = 0; block < 3200; ++block) {  // ten passes, with a silent note that comes and goes
            if (block % 2)
                model().deleteCell(0, 3);
            else
                model().setCellFlag(0, model().addCell(0, 0, 0), 2, true);
            rig.render(300);
        }
        EXPECT_EQ(rig.noteStarts().size(), 480u) << groove;
        for (const HeardEvent& heard : rig.noteStarts()) EXPECT_EQ(heard.event.start, 0);
    }
}

TEST_F(PolyPhrasePlaying, ADraggedNoteHoldsNoneUp) {
    load({{0, 0.5f, 0}, {1, 1, 1}, {2, 0.5f, 2}});
    model().editState(AbstractPatternDataModel::BeginDrag);
    EXPECT_EQ(model().setCellStart(0, 0, 3), 0);
    rig.noteOn(36);
    rig.render(quarter + 1);
    EXPECT_EQ(model().soundingCells(), Numbers{1});
    model().editState(AbstractPatternDataModel::CommitDrag);
    rig.render(1);
    EXPECT_EQ(model().soundingCells(), Numbers{0});
    rig.render(3 * quarter);
    EXPECT_EQ(startFrames(rig), (Numbers{24000, 48000, 72000}));
}

TEST_F(PolyPhrasePlaying, AFillPlaysOnceAndReturnsToTheLastChosenPhrase) {
    load({{0, 1, 0}, {1, 1, 0}, {2, 1, 0}, {3, 1, 0}}, {0, 4}, 1);
    load({{0, 1, 1}}, {0, 4}, 3);
    rig.choose("FillMode3", "Auto Fill");
    for (const float start : {0.0f, 4.0f, 8.0f})
        for (const int block : {64, 500}) {
            load({{start + 2, 1, 10}, {start + 3.5f, 0.5f, 11}}, {start, start + 4}, 2);
            restart();
            rig.noteOn(37);
            rig.render(quarter / 2, block);
            rig.noteOn(38);
            rig.noteOff(38);
            rig.render(5 * quarter, block);
            EXPECT_EQ(startedNotes(rig), (Numbers{48, 48, 58, 59, 48, 48})) << start;
            EXPECT_EQ(startFrames(rig), (Numbers{0, 24000, 48000, 84000, 96000, 120000})) << start;
            for (const HeardEvent& heard : rig.heard) EXPECT_NE(heard.event.status, 0);
            rig.noteOff(37);
        }

    rig.noteOff(36);
    rig.render(1);
    rig.jumpTo(0);
    rig.heard.clear();
    rig.noteOn(38);  // from a stand; a key meanwhile chooses what follows
    rig.render(quarter);
    rig.noteOn(39);
    rig.render(4 * quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{58, 59, 49}));

    load({{1, 1}}, {4, 8}, 2);  // nothing in its loop
    rig.noteOn(38);
    rig.render(4 * quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{58, 59, 49, 49}));
}

TEST_F(PolyPhrasePlaying, AFillOfAnotherLengthBeginsWithItsFirstNote) {
    load({{0, 1, 0}, {2, 1, 0}});
    load({{6, 1, 10}}, {0, 8}, 1);
    rig.choose("FillMode2", "Auto Fill");
    rig.noteOn(36);
    rig.render(quarter);
    rig.noteOn(37);
    rig.render(8 * quarter);
    EXPECT_EQ(startFrames(rig, 58), Numbers{6 * quarter});
    EXPECT_EQ(startFrames(rig, 48), (Numbers{0, 2 * quarter, 4 * quarter, 8 * quarter}));

    load({{0, 1, 10}}, {0, 1}, 1);  // a single beat: the phrase goes on with the song's bar
    rig.render(quarter / 2);
    rig.heard.clear();
    rig.noteOn(37);
    rig.render(5 * quarter);
    EXPECT_EQ(startFrames(rig), (Numbers{10 * quarter, 12 * quarter, 14 * quarter}));
}

TEST_F(PolyPhrasePlaying, WhatIsRecordedComesBackInItsKey) {
    load({{2, 1}});
    rig.noteOn(65);  // transposes
    rig.render(1);
    rig.noteOff(65);
    rig.render(quarter);
    tell(*rig, SequencerKey::Record, true);
    rig.noteOn(62);
    rig.render(quarter);
    rig.noteOff(62);
    rig.poll();
    rig.heard.clear();
    rig.render(4 * quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{48, 62}));
}

TEST_F(PolyPhrasePlaying, ALongFillEndsInTimeThroughASlowRamp) {
    load({{0, 1, 0}}, {0, 16});
    load({{0, 1, 10}}, {0, 16}, 1);
    rig.choose("FillMode2", "Auto Fill");
    rig.setSampleRate(8000);
    rig.setTempo(160);
    rig.noteOn(36);
    rig.render(500);
    rig.noteOn(37);
    while (rig.stream.position() < 33) {
        rig.render(16);
        rig.setTempo(rig.stream.tempo() + 0.002);
    }
    EXPECT_EQ(startedNotes(rig), (Numbers{48, 58, 48})) << "its first note isn't played again";
}

TEST_F(PolyPhrasePlaying, RecordsChordsAndErases) {
    load({{0.5f, 0.25f, 12}, {3, 0.5f, 1}});
    rig.choose("NoteRepeat", "1/32");  // not while it records
    tell(*rig, 65, true);
    rig.noteOn(60, 127);
    rig.noteOn(64, 64);
    rig.render(quarter / 4);
    rig.poll();
    EXPECT_EQ(notes(), "0/0.25:12 0/0.25:16 0.5/0.25:12 3/0.5:1 ");
    rig.render(quarter * 3 / 4);
    EXPECT_EQ(rig.heldNotes(), 2);  // the older note under the key doesn't end it
    rig.noteOff(60);
    rig.render(4 * quarter);  // the other key stays down beyond the loop
    rig.noteOff(64);
    EXPECT_EQ(notes(), "0/1:12 0/4:16 3/0.5:1 ");
    EXPECT_EQ(phrase().notes[1].velocity, 64 / 127.0f);

    rig.noteOn(36);
    rig.render(3 * quarter - 100);
    rig.noteOff(36);
    rig.noteOn(50);  // a hair early
    rig.render(100);
    rig.poll();
    rig.render(quarter / 2);
    rig.jumpTo(2);
    rig.render(quarter);
    EXPECT_EQ(notes(), "0/1:12 0/4:16 0/0.5:2 ");
    EXPECT_EQ(startFrames(rig, 49), Numbers{72000});
    EXPECT_EQ(startFrames(rig, 50), Numbers{191900});

    tell(*rig, 65, false);
    rig.noteOff(50);
    rig.render(2 * quarter);
    EXPECT_EQ(startFrames(rig, 50).size(), 5u);
    model<NewUndoableSequencerDataModel>().undo();
    EXPECT_EQ(notes(), "0.5/0.25:12 3/0.5:1 ");
}

TEST_F(PolyPhrasePlaying, IsEditedAndRecordsOnTwoThreads) {
    std::atomic<int> edits = 0, blocks = 0;
    std::thread audio([&] {
        for (int block = 0; block < 600; blocks = ++block) {
            while (block > 2 * edits + 20) std::this_thread::yield();  // neither runs far ahead
            rig.midi(block % 6 < 3 ? MidiEvent::NoteOn : MidiEvent::NoteOff, 46 + block % 3 * 7, 100);
            rig.render(700);
            rig.heard.clear();
        }
    });
    for (std::minstd_rand random(4); edits < 300; ++edits) {
        while (2 * edits > blocks + 20) std::this_thread::yield();
        if (edits % 40 == 0) tell(*rig, 65, edits % 80 == 0);
        if (edits % 50 == 0) slots().selectPattern(edits % 3, 0);
        if (edits % 30 == 0) model<RandomizableSequencerDataModel>().randomize();
        model().addCell(0, static_cast<float>(random() % 32) / 4, static_cast<int>(random() % 30));
        auto& shown = model();  // asked for anew, it takes in what was recorded meanwhile
        for (const int cell : shown.soundingCells()) EXPECT_EQ(shown.cell(0, cell).values.size(), 6u);
        model().playPosition();
        rig.poll();
    }
    audio.join();
    tell(*rig, 67);
    rig.render(1);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST(PolyPhraseOwner, IsAskedAndTold) {
    struct Owner : kxDSP_Parent {
        using kxDSP_Parent::kxDSP_Parent;
        bool setData(int key, const void* bytes, int length) override {
            if (key == fourCharCode("wish"))
                told += "wish " + std::to_string(int(*valueOf<float>(bytes, length))) + " ";
            if (key == SequencerKey::Play) told += *valueOf<bool>(bytes, length) ? "play " : "stop ";
            if (key == SequencerKey::Scale)
                told += "scale " + std::to_string(valueOf<ScaleMessage>(bytes, length)->root) + " ";
            return true;
        }
        const void* getData(int key, int& length) override {
            return key == fourCharCode("auqu") ? answer(quantizes, length) : noAnswer(length);
        }
        bool quantizes = true;
        std::string told;
    } owner(nullptr);
    kxStreamInfo stream;
    N4Instance instance(&owner, nullptr, &stream);
    kxDSP& part = *instance.createPatch(parseXml("<N4Patch><N4Part Type='PolyPhraseSeq'/></N4Patch>").value())->part(0);
    const auto press = [&](int key) {
        MidiEvent event = midiMessage(MidiEvent::NoteOn, key, 100);
        part.midiIn(event);
        part.pollObserver();
    };

    tell(part, SequencerKey::Scale, ScaleMessage{1, 9});
    part.pollObserver();
    EXPECT_EQ(part.getParameterInfo(8)->type->getValueText(part.getParameter(8)), "am");
    EXPECT_EQ(owner.told, "");

    setImage(part, 19, PolyPhrase{{0, 4}, {{2, 1}}}.image());
    part.setParameter(43, 0.5f);
    stream.setPosition(1.13);
    press(36);
    EXPECT_EQ(owner.told, "scale 9 wish 2 play ");

    part.setParameter(11, 1);  // a grid of a quarter note records in sixteenths
    tell(part, SequencerKey::Record, true);
    press(60);
    EXPECT_EQ(PolyPhrase::read(imageAt(part, 19))->notes[0].start, 1.25f);
}
