// The current phrase as an editor sees and changes it: one lane, a cell for each note.
#pragma once

#include "engine/modules/midi/polyPhrase/PolyPhrasePlayer.h"
#include "engine/patterns/EditedPatternModel.h"

namespace Zov::N4::polyPhrase {

// An edit that names a cell which isn't there, or whose value isn't a number, does nothing. During a drag cells keep
// their indices; its commit sorts and tidies them.
class PolyPhraseSeqPatternModel final : public EditedPatternModel<PolyPhrase> {
public:
    enum ValueType { Pitch, PlayedPitch, Level, Cutoff, Decay, Pan };
    enum Macro { Quantize, FixLengths, OctaveUp, OctaveDown, MinorTriad, MajorTriad, FixTransposition, FourBars };
    static constexpr int muteFlag = 2;

    PolyPhraseSeqPatternModel(PolyPhrasePlayer& part, PatternEdits<PolyPhrase>& phrases)
        : EditedPatternModel(phrases), part_(part) {}

    // Turns to the phrase that the part plays, unless a drag is under way. True when that is another one.
    bool followPart();

    LaneInfo laneInfo(int lane) override;
    int valueTypeIndex(int type) override;
    std::vector<int> soundingCells() override;
    int currentPattern() override { return slot_; }

    int setCellValue(int lane, int index, int type, float value) override;
    bool setCellFlag(int lane, int index, int kind, bool on) override;
    int setCellLength(int lane, int index, float length) override;
    int setCellStart(int lane, int index, float start) override;
    int moveCell(int lane, int index, float start, int skip, float value) override;
    int deleteCell(int lane, int index) override;
    int addCell(int lane, float start, int note) override;  // 0 when the phrase is full
    void editState(int operation) override;

    void previewNoteOn(int note) override { part_.requestAudition(note); }
    void previewNoteOff(int) override { part_.requestAuditionEnd(); }
    float playPosition() override { return part_.playFraction(); }
    int keyRange() override { return part_.keyRange(); }

    std::vector<MacroActionEntry> getMacroActions() override;
    void executeMacroAction(int id, float value) override;
    void revertPattern() override { edits_.replace(slot_, edits_.loaded(slot_)); }

    void randomize() override;
    std::vector<RandomizeCategory> getCategories() override;
    void setCategoryEnabled(int category, float value) override;

private:
    std::vector<PatternCell> buildCells() override;
    // Both call change(Note&) as an edit, and answer the note's index afterwards; the second makes room for it.
    template <typename Change>
    int changeNote(int index, Change change);
    template <typename Change>
    int placeNote(int index, Change change);
    int makeRoom(PolyPhrase& phrase, int index);
    float limitedStart(float start) const;
    void runMacro(Macro macro, PolyPhrase& phrase);

    PolyPhrasePlayer& part_;
    int slot_ = 0;
    Noise noise_;
};

}  // namespace Zov::N4::polyPhrase
