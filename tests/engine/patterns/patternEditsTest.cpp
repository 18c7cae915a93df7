#include <gtest/gtest.h>

#include "engine/patterns/EditedPatternModel.h"
#include "engine/patterns/PublishedPatterns.h"

using namespace Zov::N4;

namespace {

ImageView state(const char* text) {
    return std::as_bytes(std::span(text, 1));
}

// The states that undo leads through.
std::string past(UndoSnapshotRing ring) {
    std::string states;
    while (const Image* image = ring.undo()) states += static_cast<char>(image->front());
    return states;
}

struct Number {
    int value = 0;
    Loop loop = {};

    Image image() const {
        Image image;
        appendTo(image, *this);
        return image;
    }
    static std::optional<Number> read(ImageView image) {
        Number number;
        return takeFrom(image, number) ? std::optional(number) : std::nullopt;
    }
};

// Shows as many cells as the number says.
struct NumberModel : EditedPatternModel<Number> {
    using EditedPatternModel::EditedPatternModel;
    std::vector<PatternCell> buildCells() override { return std::vector<PatternCell>(pattern().value); }
    int currentPattern() override { return slot; }
    int setCellValue(int, int index, int, float) override {
        return edits_.edit(slot, [&](Number& number) { return number.value = index; });
    }
    void randomize() override {
        edits_.randomize(slot, [this](Number& number) { number.value += 10 * ++draws; });
    }
    LaneInfo laneInfo(int) override { return {}; }
    bool setCellFlag(int, int, int, bool) override { return true; }
    std::vector<MacroActionEntry> getMacroActions() override { return {}; }
    void executeMacroAction(int, float) override {}
    void revertPattern() override {}
    std::vector<RandomizeCategory> getCategories() override { return {}; }
    void setCategoryEnabled(int, float) override {}

    int slot = 0, draws = 0;
};

struct PatternModel : testing::Test {
    PatternEdits<Number> edits{30, [this](int) { model.contentChanged(); }};
    NumberModel model{edits};
};

}  // namespace

TEST(UndoSnapshotRing, JoinsTheEditsOfAGestureAndQuickOnes) {
    UndoSnapshotRing ring;
    ring.beforeEdit(state("A"));
    ring.push(state("A"), 0, 100);
    EXPECT_FALSE(ring.canUndo());
    ring.push(state("b"), 1, 100);
    ring.push(state("c"), 2, 101);
    ring.push(state("B"), 1, 110);
    ring.push(state("C"), 3, 111);
    EXPECT_EQ(past(ring), "BA");

    // What follows an undo is a step of its own, however soon it comes.
    ring.undo();
    ring.undo();
    ring.beforeEdit(state("A"));
    ring.push(state("D"), 3, 111.5);
    EXPECT_FALSE(ring.canRedo());
    EXPECT_EQ(past(ring), "ABA");

    ring.beforeEdit(state("L"));  // loaded meanwhile
    ring.push(state("E"), 3, 111.6);
    EXPECT_EQ(past(ring), "LDABA");

    for (int i = 0; i < 40; ++i) ring.push(state(i % 2 ? "x" : "y"), 10 + i, 200 + 3 * i);
    EXPECT_EQ(past(ring).size(), 29u);
    ring.clear();
    ring.beforeEdit(state("y"));
    ring.push(state("z"), 49, 317);
    EXPECT_EQ(past(ring), "y");
}

TEST_F(PatternModel, RandomizesFromTheStateBeforeTheSeries) {
    model.setCellValue(0, 3, 0, 0);
    model.randomize();
    model.randomize();
    EXPECT_EQ(model.cellCount(0), 23);
    model.undoRandomize();
    EXPECT_EQ(model.cellCount(0), 13);
    EXPECT_EQ(model.getRandomizeSteps(true), 1);

    model.slot = 1;  // has no part in that past
    EXPECT_EQ(model.getRandomizeSteps(false), 0);
    model.undoRandomize();
    EXPECT_EQ(edits[1].value, 0);

    model.slot = 0;
    model.setLoopEnd(0.5f);
    model.randomize();
    EXPECT_EQ(edits[0].value, 43);
    EXPECT_EQ(model.loopRange(), (std::vector{0.0f, 0.5f}));
}

TEST_F(PatternModel, KeepsADragWithItsSlotAndTellsListeners) {
    static std::string codes;
    const auto listen = [](void*, int code) { codes += std::to_string(code); };
    EXPECT_EQ(model.addListener(listen, nullptr), 1);
    edits.load(0, {5});
    model.editState(NumberModel::BeginDrag);
    model.setCellValue(0, 6, 0, 0);
    model.positionChanged();
    model.removeListener(listen, nullptr);
    model.slot = 1;
    model.editState(NumberModel::CancelDrag);
    EXPECT_EQ(edits[0].value, 5);
    EXPECT_EQ(edits[1].value, 0);
    EXPECT_EQ(std::exchange(codes, ""), "110");
    edits.undo(0);
    EXPECT_EQ(edits[0].value, 5) << "a cancelled drag is forgotten";
}

TEST_F(PatternModel, UndoTakesBackWhatReplacedThePattern) {
    model.setCellValue(0, 3, 0, 0);
    edits.replace(0, {});
    edits.undo(0);
    EXPECT_EQ(edits[0].value, 3);
    edits.redo(0);
    EXPECT_EQ(edits[0].value, 0);
}

TEST(PublishedPatterns, AreFollowedWhenTheirSlotIsOrWasReplaced) {
    PublishedPatterns<Number> patterns;
    patterns.publish(3, {7});
    EXPECT_TRUE(patterns.follow(3));
    patterns.publish(2, {8});
    EXPECT_FALSE(patterns.follow(3));
    patterns.publish(3, {9});
    EXPECT_EQ(patterns.playing().value, 7);
    EXPECT_TRUE(patterns.follow(3));
    EXPECT_EQ(patterns.playing().value, 9);
    EXPECT_EQ(patterns.newest(2)->value, 8);
}
