// The twelve phrases as an editor's pads: select, copy, clear, name, import and export.
#pragma once

#include "engine/modules/midi/polyPhrase/PolyPhrasePlayer.h"
#include "engine/patterns/PatternName.h"
#include "engine/patterns/patternModels.h"
#include "engine/patterns/sequenceFile.h"

namespace Zov::N4::polyPhrase {

// A call that names a slot which isn't there does nothing.
class PolyPhraseSeqMultiPatternModel final : public AbstractMultiPatternModel,
                                             public MidiIOMultiPatternModel,
                                             public BinaryInputMultiPatternModel {
public:
    PolyPhraseSeqMultiPatternModel(PolyPhrasePlayer& part, PatternEdits<PolyPhrase>& phrases)
        : part_(part), phrases_(phrases) {}

    int currentPattern() override { return part_.currentPattern(); }
    std::string patternName(int index) override { return isPatternSlot(index) ? names[index].text() : ""; }
    void selectPattern(int index, int modifier) override;
    void releasePatternPad() override { part_.requestRelease(); }
    void copyPattern(int index) override;
    void pastePattern(int index) override;
    void clearPattern(int index) override;

    bool importMidiData(int slot, const void* image, int length) override;
    void setNoteAttributes(const void* records, int length) override;
    bool importMidiFile(int slot, const char* path) override;
    const void* exportMidiFile(int slot, int* length) override;
    const void* getNoteAttributes(int slot, int* length) override;

    bool importPhrase(int slot, const void* record, int length, const char* name, int transpose,
                      float levelScale) override;

    std::array<PatternName, patternSlots> names;

private:
    bool import(int slot, const std::optional<MidiFileReader>& file);

    PolyPhrasePlayer& part_;
    PatternEdits<PolyPhrase>& phrases_;
    PolyPhrase clipboard_;
    std::vector<NoteExtras> extras_;  // of the last export, or for the next import
    Image exported_;
};

}  // namespace Zov::N4::polyPhrase
