#include "engine/modules/midi/stepLanes/StepEditor.h"
#include "engine/patterns/groove.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;
using namespace Zov::N4::stepLanes;

namespace {

using Command = PointerCommand;
using Element = std::array<int, 6>;
constexpr int sixteenth = 6000;

struct StepSequencer : testing::Test {
    // Every step is on and plays note 24 + its number, up to 48.
    static StepLane risingLane(int loopStart, int loopEnd, int pingPong = 0) {
        StepLane lane{.active = 1, .pingPong = pingPong, .loopStart = loopStart, .loopEnd = loopEnd};
        for (int step = 0; step < stepCount; ++step) lane.steps[step] = {.on = 1, .offset = step % 25, .length = 0};
        return lane;
    }
    void load(const StepLane& lane, int slot = 0, int index = 0) {
        StepPattern pattern;
        pattern.lanes[index] = lane;
        ASSERT_TRUE(tell(*rig, 26 + slot, pattern));
    }
    StepLane lane(int index = 0) { return ask<StepPattern>(*rig, 26)->lanes[index]; }
    void edit(int code, int x = 0, int y = 0) { tell(*rig, 60, Command{code, x, y}); }
    void click(int x, int y) {
        edit(Command::Press, x, y);
        edit(Command::Release);
    }
    TextList list(const char (&key)[5]) { return ask<TextList>(*rig, fourCharCode(key)).value(); }
    std::vector<Element> elements(const char (&key)[5]) {
        std::vector<Element> found;
        for (auto* element = &modelAt<Element>(*rig, fourCharCode(key)); (*element)[0] != -1; ++element)
            found.push_back(*element);
        return found;
    }

    RunningModule rig{"MonoStepSequencer"};
};

}  // namespace

TEST_F(StepSequencer, PlaysItsFirstPatternFromTheKey) {
    rig.choose("Speed", "Double");
    rig.jumpTo(1.3);
    rig.noteOn(36);
    rig.noteOff(36);
    rig.render(8000);
    rig.noteOn(67);
    rig.render(8000);
    EXPECT_EQ(startFrames(rig), (Numbers{0, 6000, 12000}));
    EXPECT_EQ(endFrames(rig), (Numbers{3000, 9000, 15000}));
    EXPECT_EQ(startedNotes(rig), (Numbers{24, 24, 31}));

    rig.choose("Speed", "Half");  // 1/3 of a sixteenth later at a quarter of the speed
    rig.render(8001);
    EXPECT_EQ(startFrames(rig).back(), 24000);
    rig.set("Latch", 0);
    rig.render(1);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST_F(StepSequencer, BendsChordsIntoTheScale) {
    StepLane chords = risingLane(0, 16);
    chords.steps[0].chord = 2;
    load(chords);
    rig.choose("ScaleType", "Major");
    rig.choose("ScaleRoot", "C");
    rig.noteOn(36);
    rig.render(sixteenth + 1);
    EXPECT_EQ(startedNotes(rig), (Numbers{24, 31, 36, 40, 43, 48, 26}));

    rig.heard.clear();
    tell(*rig, fourCharCode("slB1"), 2);
    rig.noteOn(61);  // the key's own note stays as it is
    rig.render(16 * sixteenth);
    EXPECT_TRUE(endsAll(rig.heard[0].event));
    EXPECT_EQ(startedNotes(rig)[14], 49);
}

TEST_F(StepSequencer, GroovesDelayInBothDirections) {
    load(risingLane(0, 3, 1));
    rig.choose("GrooveMode", "Laid Back");
    rig.set("GrooveDepth", 1);
    rig.noteOn(36);
    rig.render(6 * sixteenth);
    EXPECT_EQ(startFrames(rig), (Numbers{1920, 7680, 12480, 18480, 25680, 31920}));

    rig.set("GrooveDepth", 0);
    EXPECT_FALSE(rig->setData(59, GrooveTable{}.data(), 63));
    tell(*rig, 59, GrooveTable{-0.1f, 0.1f});
    rig.reset();
    rig.heard.clear();
    rig.noteOn(36);
    rig.render(6 * sixteenth);
    EXPECT_EQ(startFrames(rig), (Numbers{36000, 44400, 48000, 54000, 62400, 63600, 69600}));
}

TEST_F(StepSequencer, TurnsEvenlyWhateverTheBlocks) {
    load(risingLane(0, 4, 1));
    for (const int block : {64, 1024}) {
        RunningModule turning("MonoStepSequencer", 48000, 1024);
        setImage(*turning, 26, imageAt(*rig, 26));
        turning.noteOn(36);
        turning.render(12 * sixteenth, block);
        EXPECT_EQ(startedNotes(turning), (Numbers{24, 25, 26, 27, 27, 26, 25, 24, 24, 25, 26, 27}));
        for (int step = 0; step < 12; ++step) EXPECT_EQ(startFrames(turning).at(step), step * sixteenth);
    }
}

TEST_F(StepSequencer, LanesGoOnThroughChangesOfThePattern) {
    load(risingLane(0, 64));
    load(risingLane(0, 16), 1);
    load(risingLane(8, 12), 2, 3);
    rig.noteOn(36);
    rig.render(50 * sixteenth - 100);
    rig.heard.clear();
    for (const int key : {37, 38, 39, 37}) {  // the third is empty
        rig.noteOn(key);
        rig.render(3 * sixteenth);
    }
    EXPECT_EQ(startedNotes(rig), (Numbers{26, 27, 28, 33, 34, 35, 35, 36, 37}));
    for (const int frame : startFrames(rig)) EXPECT_EQ(frame % sixteenth, 0);

    // A shorter pattern that is loaded meanwhile has no pause.
    load(risingLane(0, 2), 1);
    rig.heard.clear();
    rig.render(4 * sixteenth);
    EXPECT_EQ(startedNotes(rig), (Numbers{24, 25, 24, 25}));
}

TEST_F(StepSequencer, EditsNeitherLoseNorRepeatSteps) {
    load(risingLane(0, 6, 1));
    rig.choose("GrooveMode", "1/8 Swing");
    rig.set("GrooveDepth", 1);
    rig.set("HumanizeDepth", 0.3f);
    rig.noteOn(36);
    for (int done = 0; done < 12 * sixteenth; done += 250) {
        edit(Command::RestorePattern);
        rig.render(250);
    }
    EXPECT_EQ(startedNotes(rig), (Numbers{24, 25, 26, 27, 28, 29, 29, 28, 27, 26, 25, 24}));
}

TEST_F(StepSequencer, ALeapOfTheTempoBringsNoBurst) {
    load(risingLane(0, 16));
    rig.setTempo(20);
    rig.noteOn(36);
    rig.render(64);
    rig.setTempo(240);
    rig.render(36000);
    EXPECT_LE(std::ranges::count(startFrames(rig), 36000), 2);
}

TEST_F(StepSequencer, StopsAtTheReleaseOnceAfterThePatchWasDisabled) {
    rig.noteOn(36);
    rig->patchDisabled();
    rig.noteOff(36);
    rig.render(3 * sixteenth);
    EXPECT_EQ(rig.noteStarts().size(), 0u);
    rig.noteOn(36);
    rig.noteOff(36);
    rig.render(3 * sixteenth);
    rig.set("Active", 0);
    rig.render(3 * sixteenth);
    EXPECT_EQ(rig.noteStarts().size(), 2u);
}

TEST_F(StepSequencer, ThePointerEditsSteps) {
    click(30, 25);
    EXPECT_EQ(lane().steps[1].on, 1);
    edit(Command::Press, 30, 25);
    edit(Command::DragValue, 30, 46);
    EXPECT_EQ(lane().steps[1].velocity, 90);
    edit(Command::DragValue, 30, 25);
    edit(Command::Release);
    EXPECT_EQ(lane().steps[1].on, 1) << "a drag is no click, wherever it ends";

    const struct {
        int x, y, type, entries;
        const char* last;
    } menus[] = {{30, 10, 0, 25, "16/4"}, {30, 38, 1, 49, "-24"}, {30, 45, 2, 27, "Major 7b9"}, {430, 9, 3, 6, "1/8T"}};
    for (const auto& [x, y, type, entries, last] : menus) {
        edit(Command::Press, x, y);
        EXPECT_EQ(list("menu").menuType, type);
        ASSERT_EQ(list("menu").count(), entries);
        EXPECT_STREQ(list("menu").entries[entries - 1].data(), last);
        edit(Command::AnswerMenu, type, 4);
        edit(Command::AnswerMenu, type, entries);
        edit(Command::AnswerMenu, (type + 1) % 4, 1);
    }
    const StepRecord step = lane().steps[1];
    EXPECT_TRUE(step.length == 4 && step.offset == 20 && step.chord == 4 && lane().rate == 4);

    const Image before = imageAt(*rig, 26);
    for (const auto& [x, y] : {std::pair(418, 25), {-5, 25}, {30, 237}, {30, -28}}) click(x, y);
    edit(Command::ClearLane, 0, 212);
    EXPECT_EQ(imageAt(*rig, 26), before);

    click(460, 200);  // the last four lanes
    click(30, 53 + 20);
    edit(Command::Press, 30, 53 + 20);
    edit(Command::DragValue, 30, 53 + 45);
    EXPECT_TRUE(lane(5).active && lane(5).steps[1].value == -0.5f);
    edit(Command::CopyLane, 0, 60);
    edit(Command::PasteLane, 0, 0);
    edit(Command::RestoreLane, 0, 60);
    EXPECT_TRUE(lane(4).active && !lane(5).active);
}

TEST_F(StepSequencer, AMenuIsAnsweredInThePatternInWhichItWasOpened) {
    for (const int slot : {0, 1}) load(risingLane(0, 16), slot);
    rig.noteOn(36);
    edit(Command::Press, 30, 45);
    rig.noteOn(37);
    rig.render(17 * sixteenth);
    edit(Command::CopyLane, 0, 0);  // of the pattern that is shown now
    edit(Command::AnswerMenu, 2, 4);
    EXPECT_EQ(lane().steps[1].chord, 4);
    EXPECT_EQ(ask<StepPattern>(*rig, 27)->lanes[0].steps[1].chord, 0);
}

TEST_F(StepSequencer, ADraggedLoopTurnsThePageAndWaits) {
    edit(Command::Press, 414, 6);
    edit(Command::DragLoop, 20 * 26);
    EXPECT_EQ(rig->getParameter(rig.indexOf("ViewStep")), 1.0f / 3);
    rig.render(23000);
    edit(Command::DragLoop, 8 * 26);
    EXPECT_EQ(lane().loopEnd, 20);
    rig.render(1000);
    edit(Command::DragLoop, 8 * 26);
    EXPECT_EQ(lane().loopEnd, 24);
}

TEST_F(StepSequencer, DescribesWhatIsToBeDrawn) {
    StepPattern pattern;
    pattern.lanes[0] = {.active = 1, .rate = 3, .loopStart = 3, .loopEnd = 5};
    pattern.lanes[0].steps[0] = {.on = 1, .offset = -12, .chord = 2};
    pattern.lanes[1].active = 1;
    pattern.lanes[1].steps[4] = {.on = 1, .value = -0.25f};
    const auto redraws = ask<int>(*rig, fourCharCode("redr"));
    tell(*rig, 26, pattern);
    EXPECT_GT(ask<int>(*rig, fourCharCode("redr")), redraws);

    const std::vector<Element> main = elements("ele1");
    const std::vector<Element> firstRow = {
        {100, 438, 104, 447, 126, 4}, {0, 423, 4, 432, 78, 4},    {0, 423, 26, 424, 78, 4},
        {0, 438, 26, 439, 104, 4},    {29, 277, 57, 288, 422, 4}, {29, 311, 57, 320, 422, 17},
        {176, 0, 190, 107, 454, 0},   {57, 54, 80, 63, 1, 8},     {0, 195, 22, 208, 2, 18},
        {25, 66, 30, 70, 5, 37},      {25, 6, 29, 11, 10, 36},    {25, 12, 29, 17, 15, 36},
        {33, 20, 55, 29, 3, 44},      {0, 0, 22, 13, 28, 18}};
    const std::vector<Element> value = {{0, 325, 15, 351, 84, 64},    {90, 299, 105, 325, 110, 64},
                                        {90, 390, 105, 393, 110, 77}, {115, 66, 120, 70, 106, 96},
                                        {115, 0, 119, 5, 110, 95},    {115, 12, 119, 17, 114, 95},
                                        {115, 30, 119, 35, 119, 95},  {115, 78, 120, 83, 123, 95}};
    EXPECT_EQ(std::vector(main.begin(), main.begin() + 14), firstRow);
    EXPECT_NE(std::search(main.begin(), main.end(), value.begin(), value.end()), main.end());
    EXPECT_EQ(main.size(), 28u + 43 + 19 + 19);

    EXPECT_TRUE(elements("ele2").empty());
    rig.noteOn(36);
    EXPECT_EQ(elements("ele2"), (std::vector<Element>{{90, 260, 112, 273, 106, 18}, {0, 351, 15, 377, 6, 64}}));
    EXPECT_EQ(elements("ele2")[0][0], -2);
}

TEST_F(StepSequencer, ListsTargetsAndKeepsItsData) {
    tell(*rig, fourCharCode("slA2"), 1);
    EXPECT_EQ(list("slA2").selection, 1);
    EXPECT_EQ(list("slB2").count(), 3);
    EXPECT_STREQ(list("slB2").entries[2].data(), "Prm 3");
    EXPECT_STREQ(list("slB1").entries[5].data(), "C5");
    const std::vector<std::byte> wild(sizeof(StepTargetList), std::byte{0x7F});
    EXPECT_FALSE(setImage(*rig, 61, ImageView(wild).first(5000)));
    EXPECT_TRUE(setImage(*rig, 61, wild));
    EXPECT_EQ(list("slB2").count(), 128);
    EXPECT_EQ(std::strlen(list("slA2").entries[127].data()), 31u);

    EXPECT_FALSE(setImage(*rig, 26, ImageView(wild).first(12481)));
    EXPECT_TRUE(tell(*rig, 26, std::array{1, 1, 99, 0, 70, 3}));
    EXPECT_TRUE(lane().rate == 5 && lane().loopStart == 63 && lane().loopEnd == 64 && lane().steps[2].on);
    tell(*rig, 38, std::string(61, 'a'));
    tell(*rig, 38, std::string(62, 'b'));
    rig.setSampleRate(44100);
    rig.load(rig.save());
    EXPECT_EQ(askText(*rig, 38), std::string(61, 'a'));
    EXPECT_EQ(lane().type, StepLane::Automation);
    EXPECT_EQ(list("slA2").selection, 1);
}
