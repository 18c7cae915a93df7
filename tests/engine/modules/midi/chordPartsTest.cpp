#include <atomic>
#include <cmath>
#include <map>
#include <thread>

#include "engine/core/XmlElement.h"
#include "engine/modules/midi/chords/ChordPattern.h"
#include "engine/patterns/patternModels.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;
using chords::ChordPattern;
using chords::Step;

namespace {

constexpr int quarter = 24000;
const Numbers dMajor = {62, 66, 69}, eMinor = {64, 67, 71};

struct ChordPart : testing::Test {
    explicit ChordPart(const char* type) : rig(type) {}
    void press(const Numbers& keys, int velocity = 90) {
        for (const int key : keys) rig.noteOn(key, velocity);
    }
    void lift(const Numbers& keys) {
        for (const int key : keys) rig.noteOff(key);
    }
    RunningModule rig;
};

struct ChordProcessor : ChordPart {
    ChordProcessor() : ChordPart("ChordProcessor") {
        rig.choose("ChordLayout", "3-Note");
        rig.set("HumanizeDepth", 0);
    }
    void load(std::vector<Step> steps, Loop loop = {0, 4}, int slot = 0) {
        setImage(*rig, 22 + slot, ChordPattern{loop, std::move(steps)}.image());
    }
    AbstractPatternDataModel& model() { return modelAt<AbstractPatternDataModel>(*rig, 48); }
    AbstractMultiPatternModel& bank() { return modelAt<AbstractMultiPatternModel>(*rig, 49); }
    template <typename Face>
    Face& face() {
        return dynamic_cast<Face&>(model());
    }
};

struct ChordDetection : ChordPart {
    ChordDetection() : ChordPart("ChordDetection") {
        setImage(*rig, 7, fileOf({{0, 0x90, 60, 100}, {0.5, 0x80, 60, 0}, {1, 0x90, 64, 100}, {3, 0x80, 64, 0}}));
    }
};

}  // namespace

TEST_F(ChordProcessor, WaitsForTheKeysOfAChordInAnyBlocks) {
    load({{0, 0.5f, 74}}, {0, 1});
    rig.setPlaying(false);
    for (const int block : {64, 1000}) {
        RunningModule other("ChordProcessor", 48000, 1000);
        other.load(rig.save());
        other.setPlaying(false);
        for (const int key : dMajor) other.noteOn(key, 45);
        other.render(50000, block);
        EXPECT_EQ(startedNotes(other), (Numbers{62, 81, 90, 62, 81, 90, 62, 81, 90}));
        EXPECT_EQ(startFrames(other, 81), (Numbers{1200, 25200, 49200}));
        EXPECT_EQ(velocities(other)[0], 50);
    }
    for (const int key : {52, 55, 60, 62}) {
        rig.noteOn(key);
        rig.render(360);
    }
    EXPECT_EQ(askText(*rig, 41), "C(add9)");
    EXPECT_EQ(askText(*rig, 42), "22 ms");
    EXPECT_EQ(startFrames(rig), (Numbers{1200, 1200, 1200}));
}

TEST_F(ChordProcessor, FollowsTheSongAndStopsAfterTheLastKey) {
    load({{0, 0.5f, 8}, {0.5f, 0.6f, 8, 100, 0, Step::muted}, {1, 3, 85}});
    rig.choose("Speed", "1/8 Note");
    press(dMajor);
    rig.render(3 * quarter);
    EXPECT_EQ(startFrames(rig), (Numbers{1200, 2 * quarter}));
    EXPECT_NEAR(*ask<float>(*rig, 47), 3, 1e-4);
    EXPECT_EQ(model().soundingCells(), Numbers{2});
    EXPECT_EQ((ask<std::array<int, 2>>(*rig, DataKey::Activity)), (std::array{3, 1}));
    rig.set("Transpose", 1);
    lift(dMajor);
    rig.render(512);
    EXPECT_TRUE(endsAll(rig.heard.back().event));
    EXPECT_EQ(rig.heard.back().frame, 3 * quarter + 100);
}

TEST_F(ChordProcessor, EndsAStrumWithItsStep) {
    rig.set("ChordTime", 0.5f);  // 960 frames a string
    rig.choose("CorrectMode", "Kept");
    load({{0, 0.5f, 14, 100, 2}, {1, 1.03f, 5, 100, 1}, {2, 2.001f, 14, 100, 1}});
    press(dMajor);
    rig.render(3 * quarter);
    EXPECT_EQ(startedNotes(rig), (Numbers{90, 81, 62, 81, 62}));
    EXPECT_NEAR(startFrames(rig)[2], 1920, 1);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST_F(ChordProcessor, ChokesOrRetunesWhatNoLongerFits) {
    load({{0, 3.9f, 74}});
    rig.set("Latch", 1);
    const auto playAll = [&](const std::vector<Numbers>& progression) {
        for (const Numbers& keys : progression) {
            press(keys);
            rig.render(10000);
            lift(keys);
        }
    };
    playAll({dMajor, {62, 65, 69}});
    EXPECT_EQ(endFrames(rig), Numbers{11600});
    EXPECT_EQ(rig.noteEnds()[0].event.data1, 90);

    rig.choose("CorrectMode", "Retuned");
    rig.jumpTo(0);
    rig.reset();
    playAll({dMajor, eMinor, {65, 69, 72}, dMajor});
    std::map<int, Numbers> retuned;
    for (const auto& [frame, listener, event] : rig.heard)
        if (event.status == MidiEvent::Retune) retuned[event.data1].push_back(static_cast<int>(event.pitch));
    EXPECT_EQ(retuned[62], (Numbers{2, 1, -3}));
    EXPECT_EQ(retuned[90], (Numbers{1, 2, -3}));
}

TEST_F(ChordProcessor, StrikesAStepAgainOnlyWithAnotherChord) {
    load({{0, 0.5f, 8}}, {0, 1});
    press(dMajor);
    rig.render(2 * quarter - 100);
    press({36});
    rig.render(quarter);
    lift(dMajor);
    press(eMinor);
    rig.render(2000);
    EXPECT_EQ(startFrames(rig), (Numbers{1200, quarter, 2 * quarter, 3 * quarter + 1500}));
}

TEST_F(ChordProcessor, StrikesAStepOnceWhereTheChordChanges) {
    constexpr double tempo = 127, beat = 48000 * 60 / tempo;  // isn't a whole number of frames
    rig.setTempo(tempo);
    for (const float step : {0.0f, 0.94f}) {  // the later one waits into the next pass
        load({{step, step + 0.02f, 8}}, {0, 1});
        rig.jumpTo(0);
        rig.reset();
        rig.heard.clear();
        const std::int64_t start = rig.now;
        press(dMajor);
        for (int change = 1; change <= 8; ++change) {
            rig.render(static_cast<int>(start + std::llround((change + step) * beat) - rig.now));
            lift(change % 2 ? dMajor : eMinor);
            press(change % 2 ? eMinor : dMajor);
        }
        rig.render(2000);
        EXPECT_EQ(startedNotes(rig), (Numbers{62, 64, 62, 64, 62, 64, 62, 64, 62})) << step;
    }
}

TEST_F(ChordProcessor, WaitsNoLongerForItsKeysInASlowerSong) {
    load({{0, 0.5f, 8}}, {0, 1});
    rig.setPlaying(false);
    rig.setTempo(240);
    press(dMajor);
    rig.render(600);
    rig.setTempo(60);
    rig.render(2000);
    EXPECT_EQ(startFrames(rig), Numbers{1200});

    rig.setTempo(240);
    rig.render(11600);
    lift(dMajor);
    press(eMinor);  // 50 frames before the step
    rig.render(1500);
    rig.setTempo(60);
    rig.render(2000);
    EXPECT_EQ(startFrames(rig), (Numbers{1200, 15800}));
}

TEST_F(ChordProcessor, PlayWaitsForAChordAndPadsChangeThePattern) {
    load({{0, 0.5f, 8}}, {0, 1});
    load({{0.5f, 0.9f, 86}}, {0, 1}, 3);
    tell(*rig, 44);
    rig.render(quarter);
    EXPECT_EQ(transportOf(*rig).running, 0);
    press(dMajor);
    lift(dMajor);
    rig.render(quarter / 4);
    ReportedKeys reported(*rig);
    bank().selectPattern(3, 0);
    bank().releasePatternPad();
    rig.render(quarter / 2);
    rig.poll();
    EXPECT_EQ(startedNotes(rig), (Numbers{62, 90}));
    EXPECT_TRUE(reported.take(50) && askText(*rig, 50) == "Pattern 4" && model().currentPattern() == 3);
    tell(*rig, 45);
    rig.render(1);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST_F(ChordProcessor, TakesAScaleAndCreatesItsChords) {
    tell(*rig, SequencerKey::Scale, ScaleMessage{0, 14});
    rig.noteOn(64);
    EXPECT_EQ(askText(*rig, 41), "Emin");
}

TEST(ChordProcessorOwner, IsToldOfANewScaleOnlyWhereOneIsUsed) {
    struct Owner : kxDSP_Parent {
        using kxDSP_Parent::kxDSP_Parent;
        bool setData(int key, const void* bytes, int length) override {
            if (const auto scale = exactValueOf<ScaleMessage>(bytes, length); scale && key == SequencerKey::Scale)
                told.insert(told.end(), {scale->type, scale->root});
            return true;
        }
        Numbers told;
    } owner(nullptr);
    kxStreamInfo stream;
    N4Instance instance(&owner, nullptr, &stream);
    const auto patch = parseXml("<N4Patch><N4Part Type='ChordProcessor'/></N4Patch>");
    kxDSP& part = *instance.createPatch(patch.value())->part(0);
    const auto toldAfter = [&](int index, float value) {
        part.setParameter(index, value);
        part.pollObserver();
        return std::exchange(owner.told, {});
    };
    constexpr int mode = 4, scale = 5, root = 6;

    EXPECT_EQ(toldAfter(root, 1), Numbers{});  // "Detect"
    EXPECT_EQ(toldAfter(mode, 1), Numbers{});
    EXPECT_EQ(toldAfter(scale, 0), (Numbers{0, 11}));
    toldAfter(mode, 0);
    EXPECT_EQ(toldAfter(mode, 0.5f), Numbers{});
    EXPECT_EQ(toldAfter(root, 1), Numbers{});

    tell(part, SequencerKey::Scale, ScaleMessage{1, 2});  // isn't answered
    EXPECT_EQ(toldAfter(scale, 1), Numbers{});
    EXPECT_EQ(toldAfter(root, 0), (Numbers{1, 0}));
}

TEST_F(ChordProcessor, CopiesClearsAndRevertsWholePatterns) {
    load({{1, 1.5f, 8}}, {0, 2});
    load({{1.5f, 1.9f, 86}}, {1, 3}, 5);
    const Image first = imageAt(*rig, 22), sixth = imageAt(*rig, 27);
    press(dMajor);
    rig.render(quarter / 2);
    bank().copyPattern(5);
    bank().clearPattern(5);
    EXPECT_EQ(imageAt(*rig, 27), (ChordPattern{{1, 3}}.image()));
    bank().pastePattern(0);
    EXPECT_EQ(imageAt(*rig, 22), sixth);
    EXPECT_EQ(model().cell(0, 0).start, 1.5f);
    rig.render(2 * quarter);
    EXPECT_EQ(startedNotes(rig), Numbers{90});

    face<MacroActionSequencerDataModel>().revertPattern();
    EXPECT_EQ(imageAt(*rig, 22), first);
    face<NewUndoableSequencerDataModel>().undo();
    EXPECT_EQ(imageAt(*rig, 22), sixth);

    rig.render(3 * quarter / 2 - 6000);
    ASSERT_EQ(rig.heldNotes(), 1);
    bank().clearPattern(0);
    rig.render(1);
    EXPECT_TRUE(rig.heldNotes() == 0 && !transportOf(*rig).running);
}

TEST_F(ChordProcessor, ThreadsEditAndExportWhileItPlays) {
    load({{0, 0.5f, 14}}, {0, 1});
    rig.choose("Speed", "1/1 Note");
    std::atomic<bool> done = false;
    std::thread audio([&] {
        for (int round = 0; round < 100; ++round) {
            press(round % 2 ? dMajor : eMinor);
            rig.render(4000, 64);
            lift(round % 2 ? dMajor : eMinor);
        }
        done = true;
    });
    for (int round = 0, length = 0; !done; ++round) {
        face<RandomizableSequencerDataModel>().randomize();
        model().moveCell(0, 0, 0.25f, 0, 0);
        model().soundingCells();
        dynamic_cast<MidiIOMultiPatternModel&>(bank()).exportMidiFile(0, &length);
        bank().copyPattern(0);
        bank().pastePattern(1);
        bank().selectPattern(round % 2, 0);
        bank().releasePatternPad();
        rig.poll();
    }
    audio.join();
    rig.render(200);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST_F(ChordProcessor, IsEditedWithUndoAndExported) {
    EXPECT_EQ(model().addCell(0, 1, 4), 0);
    EXPECT_EQ(model().addCell(0, 0, 2), 0);
    model().setCellValue(0, 1, 0, 3 / 127.0f);
    model().setCellValue(0, 1, 2, 1);
    model().setCellLength(0, 1, 1);
    EXPECT_EQ(model().cell(0, 1).values, (std::vector<float>{3 / 127.0f, 1, 1}));
    auto& macros = face<MacroActionSequencerDataModel>();
    macros.executeMacroAction(1, 0);
    macros.executeMacroAction(2, 1.95f);
    EXPECT_EQ(model().cell(0, 3).start, 9);
    model().addCell(0, 14, 0);
    model().setCellFlag(0, 4, 2, true);
    EXPECT_EQ(model().cell(0, 4).flags, 2) << "muted";
    model().deleteCell(0, 4);
    EXPECT_EQ(model().cellCount(0), 4);

    const Image drawn = imageAt(*rig, 22);
    EXPECT_FALSE(tell(*rig, 43, std::string("no MIDI file")));
    face<RandomizableSequencerDataModel>().randomize();
    face<RandomizableSequencerDataModel>().undoRandomize();
    EXPECT_EQ(imageAt(*rig, 22), drawn);

    auto& files = dynamic_cast<MidiIOMultiPatternModel&>(bank());
    int length = 0;
    EXPECT_FALSE(files.exportMidiFile(0, &length));
    rig.choose("Speed", "1/2 Note");
    press(dMajor);
    rig.render(2000);
    const void* const bytes = files.exportMidiFile(0, &length);
    const auto file = readSequenceFile(imageOf(bytes, length));
    Numbers exported;
    for (const MidiFileEvent& event : file.value().tracks[0])
        if (isNoteOn(event))
            exported.insert(exported.end(), {static_cast<int>(std::lround(480 * event.time)), event.data1});
    EXPECT_EQ(exported, (Numbers{0, 66, 240, 66, 242, 57}));

    while (face<NewUndoableSequencerDataModel>().canUndo()) face<NewUndoableSequencerDataModel>().undo();
    EXPECT_EQ(model().cellCount(0), 0);
    face<RandomizableSequencerDataModel>().randomize();
    face<RandomizableSequencerDataModel>().undoRandomize();  // never to an empty pattern
    EXPECT_GT(model().cellCount(0), 0);
}

TEST_F(ChordDetection, BendsItsPhraseToTheChord) {
    EXPECT_EQ(askText(*rig, 32), "Display 1");
    press({57, 60, 64});
    rig.render(2 * quarter);
    EXPECT_EQ(askText(*rig, 32), "Amin      ");
    rig.set("Latch", 1);
    rig.set("TriggerMode", 1);
    lift({60, 64, 57});
    press({62, 64});
    lift({62, 64});
    rig.render(2 * quarter + 1);
    EXPECT_EQ(startedNotes(rig), (Numbers{69, 60, 64}));
    EXPECT_EQ(endFrames(rig), (Numbers{quarter / 2, 3 * quarter}));
    rig.set("CurPhrase", 1);
    rig.render(1);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST_F(ChordDetection, SendsOneNoteForTheLastChordOfAWindow) {
    rig.set("SequencerOn", 0);
    rig.choose("Latency", "100");
    press(dMajor);
    rig.render(1440);
    press({72}, 110);
    rig.render(10000);
    ASSERT_EQ(startFrames(rig), Numbers{4800});
    const MidiEvent note = rig.noteStarts()[0].event;
    EXPECT_TRUE(note.data1 == 62 && note.data2 == 110 && note.chord == 2);
    press({59});
    rig.render(10000);
    EXPECT_EQ(endFrames(rig), Numbers{16240});
    lift({59, 62, 66, 69, 72});
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST(ChordParts, EndBelowAChordMakerAndAfterHits) {
    for (const std::string type : {"ChordProcessor", "ChordDetection"}) {
        RunningModule rig("<N4Part Type=\"MidiChord\" id=\"maker\" Children=\"2\"/>" +
                          RunningModule::withListeners(type, 1));
        setImage(rig.part(1), 22, ChordPattern{{}, {{0, 4, 74}}}.image());
        setImage(rig.part(1), 7, fileOf({{0, 0x90, 60, 100}, {3, 0x80, 60, 0}}));
        rig.noteOn(60);
        rig.render(2000);
        EXPECT_GT(rig.heldNotes(), 0) << type;
        rig.noteOff(60);
        rig.render(2000);
        rig.midi(MidiEvent::Hit, 50, 100);
        EXPECT_EQ(rig.heldNotes(), 1) << type;
        rig.noteOff(50);
        EXPECT_EQ(rig.heldNotes(), 0) << type;
    }
}

TEST(ChordParts, AreOnTimeAfterTenMinutesOfSmallBlocks) {
    constexpr int rate = 2000, tempo = 127;
    for (const auto& [type, rounding] : {std::pair("ChordProcessor", 0.5), {"ChordDetection", -0.5}}) {
        RunningModule rig(type, rate);
        setImage(*rig, 22, ChordPattern{{0, 1}, {{0, 0.5f, 8}}}.image());
        setImage(*rig, 7, fileOf({{0, 0x90, 60, 100}, {3, 0x80, 60, 0}}));
        rig.setTempo(tempo);
        rig.noteOn(60);
        for (int seconds = 0; seconds < 600; seconds += 4) {
            rig.heard.clear();
            rig.render(4 * rate, 16);
        }
        ASSERT_GE(startFrames(rig).size(), 2u) << type;
        for (const int frame : startFrames(rig))
            EXPECT_NEAR(std::remainder(frame, rate * 60.0 / tempo), rounding, 0.52) << type;
    }
}
