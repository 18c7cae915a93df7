// What the pattern models of one lane have in common: listeners and cells that are built when they are read, the loop,
// undo and the steps through a series of randomizing, all on the current slot of a PatternEdits.
#pragma once

#include "engine/patterns/PatternEdits.h"
#include "engine/patterns/PhraseClock.h"
#include "engine/patterns/patternModels.h"

namespace Zov::N4 {

// The Pattern has a member `Loop loop`. The part calls contentChanged() after each change, and when the current slot
// becomes another one.
template <typename Pattern>
class EditedPatternModel : public AbstractPatternDataModel,
                           public MacroActionSequencerDataModel,
                           public NewUndoableSequencerDataModel,
                           public RandomizableSequencerDataModel,
                           public EditStateBufferingDataModel {
public:
    explicit EditedPatternModel(PatternEdits<Pattern>& edits) : edits_(edits) {}

    void contentChanged() override {
        cells_.reset();
        callListeners(1);
    }
    void positionChanged() override { callListeners(0); }

    int laneCount() override { return 1; }
    int cellCount(int) override { return static_cast<int>(cells().size()); }
    PatternCell cell(int lane, int index) override {
        return index >= 0 && index < cellCount(lane) ? cells()[index] : PatternCell{};
    }

    void editState(int operation) override {  // CommitDrag is the subclass's
        edits_.endSeries();
        if (operation == BeginDrag) edits_.beginDrag(currentPattern());
        if (operation == CancelDrag) edits_.cancelDrag();
        if (operation == EndDrag) edits_.endDrag();
        if (operation == NewStep) edits_.newGesture();
    }
    void setLoopStart(float value) override { dragLoop(&Loop::dragStart, value); }
    void setLoopEnd(float value) override { dragLoop(&Loop::dragEnd, value); }
    std::vector<float> loopRange() override { return {pattern().loop.start / 16, pattern().loop.end / 16}; }

    bool canUndo() override { return edits_.canUndo(currentPattern()); }
    bool canRedo() override { return edits_.canRedo(currentPattern()); }
    void undo() override { edits_.undo(currentPattern()); }
    void redo() override { edits_.redo(currentPattern()); }

    void undoRandomize() override { edits_.stepRandomize(currentPattern(), false); }
    void redoRandomize() override { edits_.stepRandomize(currentPattern(), true); }
    int getRandomizeSteps(bool redo) override { return edits_.randomizeSteps(currentPattern(), redo); }
    void resetSnapshot() override { edits_.endSeries(); }

protected:
    virtual std::vector<PatternCell> buildCells() = 0;
    const Pattern& pattern() { return edits_[currentPattern()]; }

    PatternEdits<Pattern>& edits_;

private:
    const std::vector<PatternCell>& cells() {
        if (!cells_) cells_ = buildCells();
        return *cells_;
    }
    void dragLoop(void (Loop::*drag)(float), float value) {
        Pattern changed = pattern();
        (changed.loop.*drag)(value);
        edits_.replace(currentPattern(), changed);
    }

    std::optional<std::vector<PatternCell>> cells_;
};

}  // namespace Zov::N4
