// The faces of the chord sequencer for an editor: the current pattern as one lane of cells, and the bank of twelve.
#pragma once

#include "engine/modules/midi/chords/ChordPlayer.h"
#include "engine/patterns/EditedPatternModel.h"

namespace Zov::N4::chords {

// A cell's values are its class, velocity and strum.
class ChordSeqPatternModel final : public EditedPatternModel<ChordPattern> {
public:
    ChordSeqPatternModel(ChordPlayer& part, PatternEdits<ChordPattern>& edits)
        : EditedPatternModel(edits), part_(part) {}

    void followPart();  // at the poll; not during a drag, so indices keep their meaning

    LaneInfo laneInfo(int lane) override;
    int valueTypeIndex(int type) override;
    std::vector<int> soundingCells() override;
    int currentPattern() override { return slot_; }
    float playPosition() override { return part_.playFraction(); }

    int setCellValue(int lane, int index, int type, float value) override;  // the type is the value's place
    bool setCellFlag(int lane, int index, int kind, bool on) override;
    int setCellLength(int lane, int index, float length) override;
    int moveCell(int lane, int index, float start, int skip, float value) override;
    int deleteCell(int lane, int index) override;
    int addCell(int lane, float start, int stepClass) override;

    std::vector<MacroActionEntry> getMacroActions() override;
    void executeMacroAction(int id, float value) override;  // the value is a bar, counted from 0
    void revertPattern() override;

    void randomize() override;
    void undoRandomize() override { stepRandomize(false); }
    void redoRandomize() override { stepRandomize(true); }
    std::vector<RandomizeCategory> getCategories() override;
    void setCategoryEnabled(int category, float value) override;

private:
    std::vector<PatternCell> buildCells() override;
    template <typename Change>
    void editStep(int index, Change change);
    void stepRandomize(bool redo);  // never to an empty pattern
    bool isOn(int parameter) { return part_.getParameter(parameter) > 0.5f; }

    ChordPlayer& part_;
    int slot_ = 0;
    std::vector<Step> copiedBar_;
    Noise noise_;
};

class ChordSeqMultiPatternModel final : public AbstractMultiPatternModel, public MidiIOMultiPatternModel {
public:
    ChordSeqMultiPatternModel(ChordPlayer& part, PatternEdits<ChordPattern>& edits) : part_(part), edits_(edits) {}

    void selectionChanged() override { callListeners(1); }  // the other way round than in other banks
    void patternsChanged() override { callListeners(0); }

    int currentPattern() override { return part_.currentPattern(); }
    void selectPattern(int slot, int) override { part_.requestStart(slot); }
    void releasePatternPad() override { part_.requestRelease(); }
    void copyPattern(int slot) override;
    void pastePattern(int slot) override;
    void clearPattern(int slot) override;

    const void* exportMidiFile(int slot, int* length) override;

private:
    ChordPlayer& part_;
    PatternEdits<ChordPattern>& edits_;
    ChordPattern copied_;
    Image exported_;
};

}  // namespace Zov::N4::chords
