// The faces that sequencers show to an editor. A part owns its models and hands them out as data; all calls belong to
// the editing side. What a model has no use for answers the neutral value given here.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/patterns/EditStateBuffer.h"

namespace Zov::N4 {

class PatternListenerList {
public:
    using Callback = void (*)(void* user, int code);

    int addListener(Callback callback, void* user);  // answers how many there are now
    void removeListener(Callback callback, void* user);

protected:
    void callListeners(int code) const;  // in the order of adding; they may add and remove listeners

private:
    using Listener = std::pair<Callback, void*>;
    std::vector<Listener> listeners_;
};

struct PatternCell {
    float start = 0, length = 0;  // quarter notes
    std::int32_t flags = 0;
    std::vector<float> values = {};
};

struct LaneInfo {
    float beat = 0, step = 0, spare = 0, loopStart = 0, loopEnd = 0;  // quarter notes
    std::int32_t active = 0;
};

// The current pattern as lanes of cells. Edits answer the cell's index afterwards.
class AbstractPatternDataModel : public PatternListenerList {
public:
    enum EditState : int { BeginDrag, CancelDrag, CommitDrag, EndDrag, NewStep };

    virtual ~AbstractPatternDataModel() = default;

    virtual void contentChanged() = 0;  // the part tells these two
    virtual void positionChanged() = 0;

    virtual int laneCount() = 0;
    virtual LaneInfo laneInfo(int lane) = 0;
    virtual int cellCount(int lane) = 0;
    virtual int valueTypeIndex(int /*type*/) { return -1; }  // its place among a cell's values
    virtual PatternCell cell(int lane, int index) = 0;
    virtual PatternCell playheadCell(int /*lane*/) { return {}; }
    virtual std::vector<int> soundingCells() { return {}; }
    virtual int currentPattern() = 0;

    virtual int setCellValue(int lane, int index, int type, float value) = 0;
    virtual bool setCellFlag(int lane, int index, int kind, bool on) = 0;
    virtual int setCellLength(int /*lane*/, int /*index*/, float /*length*/) { return -1; }
    virtual int setCellStart(int /*lane*/, int /*index*/, float /*start*/) { return -1; }
    virtual int moveCell(int /*lane*/, int /*index*/, float /*start*/, int /*skip*/, float /*value*/) { return -1; }
    virtual int deleteCell(int /*lane*/, int /*index*/) { return -1; }
    virtual int addCell(int /*lane*/, float /*start*/, int /*note*/) { return -1; }
    virtual void editState(int /*operation*/) {}
    virtual void setLoopStart(float /*value*/) {}  // 0..1 for 16 quarter notes
    virtual void setLoopEnd(float /*value*/) {}

    virtual void previewNoteOn(int /*note*/) {}
    virtual void previewNoteOff(int /*note*/) {}
    virtual float playPosition() { return -1; }  // 0..1 within the loop while it plays
    virtual std::vector<float> loopRange() { return {}; }
    virtual int keyRange() { return 127; }
};

// The part's bank of patterns.
class AbstractMultiPatternModel : public PatternListenerList {
public:
    virtual ~AbstractMultiPatternModel() = default;

    virtual void selectionChanged() { callListeners(0); }
    virtual void patternsChanged() { callListeners(1); }

    virtual std::vector<int> activePatterns() { return {currentPattern()}; }  // to be marked as playing
    virtual int currentPattern() = 0;
    virtual std::string patternName(int /*index*/) { return {}; }
    virtual void selectPattern(int index, int modifier) = 0;  // its pad was pressed
    virtual void releasePatternPad() {}
    virtual void copyPattern(int index) = 0;
    virtual void pastePattern(int index) = 0;
    virtual void clearPattern(int index) = 0;
};

class NewUndoableSequencerDataModel {
public:
    virtual ~NewUndoableSequencerDataModel() = default;
    virtual bool canUndo() = 0;
    virtual bool canRedo() = 0;
    virtual void undo() = 0;
    virtual void redo() = 0;
};

struct MacroActionEntry {
    std::string name;
    std::int32_t id;
};

class MacroActionSequencerDataModel {
public:
    virtual ~MacroActionSequencerDataModel() = default;
    virtual std::vector<MacroActionEntry> getMacroActions() = 0;
    virtual void executeMacroAction(int id, float value) = 0;
    virtual void revertPattern() = 0;  // to what was loaded
};

struct RandomizeCategory {
    std::string name;
    std::int32_t id;
    float enabled;  // 0 or 1
};

class RandomizableSequencerDataModel {
public:
    virtual ~RandomizableSequencerDataModel() = default;
    virtual void randomize() = 0;
    virtual void undoRandomize() = 0;
    virtual void redoRandomize() = 0;
    virtual std::vector<RandomizeCategory> getCategories() = 0;
    virtual void setCategoryEnabled(int category, float value) = 0;
    virtual int getRandomizeSteps(bool redo) = 0;
    virtual void resetSnapshot() = 0;  // the next randomize begins a new series
};

// Imports go into all slots when `slot` is negative; false: nothing has changed. Attributes are NoteExtras. What is
// answered stays the part's own until the next call.
class MidiIOMultiPatternModel {
public:
    virtual ~MidiIOMultiPatternModel() = default;
    virtual bool importMidiData(int /*slot*/, const void* /*image*/, int /*length*/) { return false; }
    virtual void setNoteAttributes(const void* /*records*/, int /*length*/) {}  // for the next import
    virtual bool importMidiFile(int /*slot*/, const char* /*path*/) { return false; }
    virtual const void* exportMidiFile(int slot, int* length) = 0;
    virtual const void* getNoteAttributes(int /*slot*/, int* length) {
        *length = 0;
        return nullptr;
    }
};

class BinaryInputMultiPatternModel {
public:
    virtual ~BinaryInputMultiPatternModel() = default;
    virtual bool importPhrase(int slot, const void* record, int length, const char* name, int transpose,
                              float levelScale) = 0;
};

}  // namespace Zov::N4
