#include <cmath>
#include <fstream>
#include <random>
#include <set>

#include "engine/modules/midi/polyPhrase/PolyPhraseRandomize.h"
#include "tests/engine/modules/midi/polyPhraseRig.h"

using namespace Zov::N4;
using namespace Zov::N4::polyPhrase;

namespace {

using Cells = AbstractPatternDataModel;

struct PolyPhraseEditing : PolyPhraseRig {
    auto& files() { return slots<MidiIOMultiPatternModel>(); }
    bool import(const Image& file, int slot = 0) {
        return files().importMidiData(slot, file.data(), static_cast<int>(file.size()));
    }
    Image exported() {
        int length = 0;
        const void* const bytes = files().exportMidiFile(0, &length);
        const ImageView file = imageOf(bytes, length);
        return {file.begin(), file.end()};
    }
};

Image rawImage(int count, float loopEnd, float loopStart, const std::vector<Note>& notes) {
    Image image;
    appendTo(image, count);
    appendTo(image, std::array{loopEnd, loopStart});
    for (const Note& note : notes) appendTo(image, note);
    return image;
}

}  // namespace

TEST_F(PolyPhraseEditing, ChecksImagesAndIsSavedAsItIsRead) {
    EXPECT_EQ(imageAt(*rig, 19).size(), 268u);
    EXPECT_EQ(ask<int>(*rig, 86), 268 + 11 * 12);
    ASSERT_TRUE(tell(*rig, 31, std::string("A name of more than fifteen")));
    const std::string text = rig.save();
    RunningModule other("PolyPhraseSeq");
    other.load(text);
    EXPECT_EQ(other.save(), text);
    EXPECT_EQ(askText(*other, 82), "Pattern 1");
    other.noteOn(36);
    other.poll();
    EXPECT_EQ(askText(*other, 82), "A name of more ");

    const std::tuple<Image, const char*, float> cases[] = {
        {rawImage(0, 8, 0, {}), "", 8},
        {rawImage(-1, 8, 0, {{}}), "", 4},
        {rawImage(2, 8, 0, {{}}), "", 4},
        {rawImage(1025, 8, 0, std::vector<Note>(1025)), "", 4},
        {rawImage(1, 2, 2, {{}}), "0/0.25:0 ", 4},
        {rawImage(1, NAN, 0, {{NAN, 99, -1}}), "0/16:11 ", 4},
        {rawImage(3, 8, 0, {{2, 1, 1}, {1, 1, 129}, {.start = -1, .flags = 0x84}}), "0/0.25:0 2/1:1 ", 8},
    };
    for (const auto& [image, expected, loopEnd] : cases) {
        EXPECT_TRUE(setImage(*rig, 19, image));
        EXPECT_EQ(notes(), expected);
        EXPECT_EQ(model().laneInfo(0).loopEnd, loopEnd) << expected;
    }
}

TEST_F(PolyPhraseEditing, AnEditedNoteMakesRoomForItself) {
    load({{0, 2, 5}, {2, 1, 5}, {3, 1, 7}});
    EXPECT_EQ(model().addCell(0, 1, 5), 1);
    EXPECT_EQ(notes(), "0/1:5 1/0.25:5 2/1:5 3/1:7 ");
    EXPECT_EQ(model().setCellLength(0, 1, 0.1f), 1);  // below the grid
    EXPECT_EQ(model().setCellValue(0, 3, 0, 5 / 127.0f), 3);
    EXPECT_EQ(model().setCellLength(0, 1, 1.5f), 1);
    EXPECT_EQ(notes(), "0/1:5 1/1.5:5 3/1:5 ");
    EXPECT_EQ(model().setCellStart(0, 0, 3), 1);
    EXPECT_EQ(model().moveCell(0, 0, 99, 0, 0.5f), 1);
    EXPECT_EQ(notes(), "3/1:5 15.8/0.25:63 ");

    for (const int index : {-1, 2}) {
        model().setCellStart(0, index, 1);
        model().setCellValue(0, index, 2, 0);
        model().deleteCell(0, index);
    }
    model().setCellStart(0, 0, NAN);
    model().moveCell(0, 0, 1, 1, 0);
    EXPECT_EQ(notes(), "3/1:5 15.8/0.25:63 ");

    for (const int type : {1, 2, 3, 4}) model().setCellValue(0, 0, type, static_cast<float>(type) / 8);
    model().setCellValue(0, 0, 5, 7);
    model().setCellFlag(0, 0, 2, true);
    rig.noteOn(62);
    rig.poll();
    const PatternCell cell = model().cell(0, 0);
    EXPECT_EQ(cell.values, (std::vector{5 / 127.0f, 0.25f, 7 / 127.0f, 0.375f, 0.5f, 1.0f}));
    EXPECT_EQ(cell.flags, 2);

    load({});
    rig.choose("Grid", "1/16T");
    for (int i = 95; i >= 0; --i) model().addCell(0, static_cast<float>(i) / 6, 0);
    EXPECT_EQ(model().cellCount(0), 96);
}

TEST_F(PolyPhraseEditing, ADragStaysWithItsPhraseAndIsOneStep) {
    load({{0, 1, 5}, {2, 1, 5}});
    load({{0, 1, 9}}, {0, 4}, 1);
    int told = 0;
    slots().addListener([](void* count, int code) { *static_cast<int*>(count) += code == 0; }, &told);
    model().editState(Cells::BeginDrag);
    model().setCellStart(0, 0, 2);
    model().editState(Cells::CancelDrag);
    EXPECT_EQ(notes(), "0/1:5 2/1:5 ");

    slots().selectPattern(1, 0);
    rig.render(1);
    rig.poll();
    EXPECT_EQ(startedNotes(rig), Numbers{57});
    EXPECT_EQ(told, 1);
    EXPECT_EQ(model().setCellStart(0, 0, 2.5f), 0);
    model().editState(Cells::CommitDrag);
    model().editState(Cells::EndDrag);
    EXPECT_EQ(notes(), "2/0.5:5 2.5/1:5 ");
    auto& steps = model<NewUndoableSequencerDataModel>();
    steps.undo();
    EXPECT_EQ(notes(), "0/1:5 2/1:5 ");
    steps.redo();
    EXPECT_EQ(notes(), "2/0.5:5 2.5/1:5 ");

    rig.poll();
    EXPECT_EQ(model().currentPattern(), 1);
    EXPECT_FALSE(steps.canUndo());
    slots().releasePatternPad();
    rig.render(1);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST_F(PolyPhraseEditing, RunsMacros) {
    struct Case {
        int macro;
        PolyPhrase before;
        const char* after;
    };
    const Case cases[] = {
        {0, {{0, 4}, {{0.2f, 0.1f, 1}, {0.6f, 1.1f, 2}, {3.9f, 1, 3}}}, "0/0:1 0/1:3 1/1:2 "},
        {1, {{0, 4}, {{0, 2}, {0, 3}, {1, 1}}}, "0/2:0 "},
        {2, {{0, 4}, {{0, 1, 67}, {1, 1, 68}}}, "0/1:79 1/1:68 "},
        {3, {{0, 4}, {{0, 1, 12}, {1, 1, 11}}}, "0/1:0 1/1:11 "},
        {4, {{0, 4}, {{0, 1, 9}, {1, 1, 11}, {2, 1, 79}}}, "0/1:9 1/1:12 2/1:69 "},
        {5, {{0, 4}, {{0, 1, 0}, {1, 1, 2}, {2, 1, 6}}}, "0/1:0 1/1:0 2/1:7 "},
        {7, {{4, 8}, {{1, 1}, {5, 1}}}, "1/1:0 5/1:0 9/1:0 13/1:0 "},
        {7, {{0, 16}, {{1, 1}, {10, 1}}}, "1/1:0 9/1:0 10/1:0 "},
        {6, {{0, 4}, {{0, 1, 0}, {1, 1, 78}}}, "0/1:2 1/1:78 "},
        {8, {{0, 4}, {{0, 2}, {1, 1}}}, "0/2:0 1/1:0 "},
    };
    auto& macros = model<MacroActionSequencerDataModel>();
    EXPECT_EQ(macros.getMacroActions().at(7).name, "Copy Phrase to 4 Bars");
    rig.choose("Grid", "1/4");
    rig.noteOn(62);
    for (const Case& test : cases) {
        load(test.before.notes, test.before.loop);
        macros.executeMacroAction(test.macro, 0);
        EXPECT_EQ(notes(), test.after) << test.macro;
        macros.revertPattern();
        EXPECT_EQ(phrase().image(), test.before.image());
    }
    EXPECT_EQ(askText(*rig, 83), "C");

    load(std::vector<Note>(513), {0, 8});
    macros.executeMacroAction(7, 0);
    EXPECT_EQ(phrase().loop.end, 8);
}

TEST_F(PolyPhraseEditing, CopiesClearsAndTakesRecords) {
    load({{0, 1, 75, 0.5f}, {1, 1, 1}}, {1, 3});
    slots().pastePattern(0);  // nothing was copied
    slots().copyPattern(0);
    slots().pastePattern(5);
    rig.noteOn(41);
    slots().clearPattern(0);
    rig.render(1);
    EXPECT_EQ(notes(5), "0/1:75 1/1:1 ");
    EXPECT_TRUE(notes().empty() && phrase().loop.start == 1 && transportOf(*rig).running == 0);

    auto& input = slots<BinaryInputMultiPatternModel>();
    const Image record = imageAt(*rig, 24);
    EXPECT_TRUE(input.importPhrase(2, record.data(), 76, "Riff", 7, 0.5f));
    EXPECT_FALSE(input.importPhrase(2, record.data(), 75, "Cut", 0, 1));
    EXPECT_FALSE(input.importPhrase(2, record.data(), 76, std::string(126, 'x').c_str(), 0, 1));
    EXPECT_EQ(notes(2), "0/1:70 1/1:8 ");
    EXPECT_EQ(phrase(2).notes[0].velocity, 0.25f);
    EXPECT_EQ(slots().patternName(2), "Riff");
}

TEST_F(PolyPhraseEditing, ImportsMidiFiles) {
    for (const auto& [last, loopEnd] : {std::pair{0.4, 1}, {3.4, 4}, {4.4, 4}, {4.6, 8}, {16, 16}, {17, 1}}) {
        EXPECT_TRUE(import(fileOf({{0, 0x90, 60, 100}, {last, 0x80, 60, 64}})));
        EXPECT_EQ(phrase().loop.end, loopEnd) << last;
    }
    const Image file = fileOf({{0, 0x90, 47, 9},
                               {0.1, 0x91, 60, 127},
                               {1, 0x91, 60, 0},
                               {1, 0xB0, 1, 9},
                               {2, 0x90, 61, 9},
                               {3, 0x90, 62, 9},
                               {4, 0x80, 62, 0},
                               {4.2, 0x80, 61, 0}});
    const std::string path = std::getenv("HOME") + std::string("/phrase.mid");
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(file.data()), std::ssize(file));
    EXPECT_TRUE(files().importMidiFile(-1, path.c_str()));
    EXPECT_FALSE(import(Image(100), -1));
    EXPECT_FALSE(import(fileOf({{0, 0x90, 47, 9}, {1, 0x80, 47, 0}}), -1)) << "too low";
    EXPECT_FALSE(setImage(*rig, SequencerKey::ImportToAll, Image(100)));
    for (const int slot : {0, 11}) EXPECT_EQ(notes(slot), "0.1/0.9:12 2/0.25:13 3/0.999:14 ");
}

TEST_F(PolyPhraseEditing, AnExportedPhraseComesBackWithItsValues) {
    const std::string demo = notes();
    EXPECT_TRUE(import(exported()));
    EXPECT_TRUE(notes() == demo && phrase().loop.end == 12);

    std::vector<Note> triplets = {{.flags = Note::Muted}, {5, 1}};
    for (int i = 0; i < 11; ++i) {
        const float value = static_cast<float>(i) / 16;
        triplets.push_back({static_cast<float>(i) / 3, 1.0f / 3, 7, value, value, 1 - value, value / 2});
    }
    load(triplets);
    int length = 0;
    const void* const answered = files().getNoteAttributes(0, &length);
    const std::string extras(static_cast<const char*>(answered), length);
    const Image file = exported();
    import(file);
    import(file);  // the values served the first import only
    EXPECT_EQ(phrase().notes[1].pan, 0.5f);
    files().setNoteAttributes(extras.data(), length);
    import(file);
    const PolyPhrase back = phrase();
    ASSERT_EQ(back.count(), 11);
    for (int i = 0; i < 11; ++i) {
        const Note &note = back.notes[i], &wanted = triplets[i + 2];
        EXPECT_NEAR(note.end(), wanted.end(), 1e-5);
        EXPECT_NEAR(note.velocity, wanted.velocity, 0.008);
        EXPECT_TRUE(note.pan == wanted.pan && note.cutoff == wanted.cutoff && note.decay == wanted.decay) << i;
    }
    load({{5, 1}});
    EXPECT_TRUE(exported().empty());
}

TEST_F(PolyPhraseEditing, EachVariationOfASeriesStartsFromTheSamePhrase) {
    auto& dice = model<RandomizableSequencerDataModel>();
    const Image before = imageAt(*rig, 19);
    dice.setCategoryEnabled(0, 0);
    dice.setCategoryEnabled(4, 1);
    EXPECT_TRUE(dice.getCategories().at(4).name == "Pan" && dice.getCategories().at(4).enabled == 1);
    float sum = 0;
    for (int i = 0; i < 25; ++i) {
        dice.randomize();
        for (const Note& note : phrase().notes) {
            EXPECT_TRUE(note.pan >= 0.25f && note.pan <= 0.75f && note.velocity == 0.7f);
            sum += note.pan;
        }
    }
    EXPECT_NEAR(sum / 200, 0.5, 0.03);
    while (dice.getRandomizeSteps(false) > 0) dice.undoRandomize();
    EXPECT_EQ(dice.getRandomizeSteps(true), 25);
    EXPECT_EQ(imageAt(*rig, 19), before);

    rig.set("RandParamReorder", 1);  // begins a new series
    dice.randomize();
    EXPECT_EQ(dice.getRandomizeSteps(false), 1);
    EXPECT_NE(imageAt(*rig, 19), before);
}

TEST(PolyPhraseGenerator, StaysInTheKeyAndKeepsChords) {
    PolyPhrase model{{0, 8}};  // D major, then with its fourth
    for (int i = 0; i < 8; ++i)
        for (const int pitch : {14, i < 6 ? 18 : 19, 21})
            model.notes.push_back({static_cast<float>(i), 0.5f, pitch, 0.6f});
    Noise noise;
    std::set<Image> results;
    int notes = 0, inChords = 0;
    for (int round = 0; round < 100; ++round) {
        PolyPhrase phrase = model;
        randomizePhrase(phrase, {0.2f, true, false, false, false, false}, noise);
        results.insert(phrase.image());
        for (const Note& note : phrase.notes) {
            EXPECT_TRUE((std::set{2, 6, 7, 9}.contains(note.pitch % 12) && note.start < 8 && note.velocity == 0.6f));
            ++notes;
            inChords += std::ranges::count(phrase.notes, note.start, &Note::start) > 1;
        }
    }
    EXPECT_GT(results.size(), 90u);
    EXPECT_GT(inChords, notes / 2);
}

TEST(PolyPhraseGenerator, GivesAPlayablePhraseForAny) {
    std::minstd_rand random(2);
    Noise noise;
    for (int round = 0; round < 300; ++round) {
        const int count = round < 6 ? 1024 : 1 + round % 7, units = round < 6 ? 16 : 1;
        PolyPhrase phrase{{0, static_cast<float>(units)}};
        for (int i = 0; i < count; ++i)
            phrase.notes.push_back({static_cast<float>(random() % (48 * units)) / 48, 0.1f,
                                    static_cast<int>(round % 2 ? random() % 80 : 79 * (random() % 2))});
        randomizePhrase(phrase, {1, true, true, true, true, true}, noise);
        ASSERT_TRUE(phrase.count() > 0 && phrase.count() <= 1024) << round;
        for (const Note& note : phrase.notes) ASSERT_TRUE(note.pitch >= 0 && note.pitch < 80 && note.start < units);
    }
}
