// The editing side of the piano roll: its twelve phrases, the editor's commands on them, and what the editor draws.
#pragma once

#include <memory>

#include "engine/modules/midi/pianoRoll/phraseGenerator.h"
#include "engine/patterns/PatternEdits.h"

namespace Zov::N4::pianoRoll {

enum class Lane { Velocity, Filter, Decay, Pan, Glide };

// What the part's parameters and keys say at the moment of a command.
struct EditSettings {
    int slot;
    double grid;
    Lane lane;
    float firstShown;  // 0 or 8 units: the view has two bars
    int transposition, scale;
    RandomizeSettings randomize;
};

// Steps count grids; lane values are 0..100.
struct EditCommand {
    enum Code : std::int32_t {
        Insert,     // step, pitch
        Duplicate,  // step, pitch, note
        Delete,     // note
        Resize,     // note, last step
        Move,       // note, step, pitch
        Mute,       // note
        SetLane,    // note, value
        DragLane,   // note, value, LaneFlag
        EndDrag,    //
        BeginDrag,  // note
        ToggleGlide = 13,
        Operate,  // Operation
        Copy,
        Clear,
        Paste,
        Generate,
        UndoGenerate,
        RedoGenerate,
        Audition,  // pitch; these two are the part's
        EndAudition,
        ResumeDrag,
        CancelDrag,
        BeginDragSilently,
    };
    enum LaneFlag { AllNotes = 1, Fine = 2, Reset = 4 };
    enum Operation {
        Revert,
        OctaveUp,
        OctaveDown,
        ApplyTransposition,
        SnapToMinor,
        SnapToMajor,
        CopyBars,
        PasteBars,
        SetAllLengths,
        InvertLane,
    };

    std::int32_t code, a, b, c;
};

struct MonoPianoRollView {
    static constexpr int room = 4096;

    std::int32_t reserved, count;
    float loopEnd, loopStart, firstShown;
    std::int32_t slot, selected;
    float starts[room], lengths[room];
    std::int32_t pitches[room], playedPitches[room], laneValues[room], flags[room];
};
static_assert(sizeof(MonoPianoRollView) == 98332);

// What keys did while the part recorded. A note is known by its start and pitch: indices may have moved on the way.
struct Recorded {
    enum Kind { Began, Grew, Ended, Erased };

    Kind kind = Began;
    int slot = 0;
    Note note;
};

class PhraseEditor {
public:
    PhraseEditor(std::function<void(int slot)> changed, std::function<void()> selectionChanged)
        : phrases(10, std::move(changed)), selectionChanged_(std::move(selectionChanged)) {}

    // One that names a note which isn't there does nothing.
    void execute(const EditCommand& command, const EditSettings& settings, float defaultVelocity);
    const MonoPianoRollView& view(const EditSettings& settings);

    void enter(const Recorded& recorded, double grid);
    const std::optional<Recorded>& heldNote() const { return heldNote_; }  // whose key is still down
    void switchRecording(double grid);

    int selected() const { return selected_; }
    int lastInserted() const { return lastInserted_; }  // by the last command; else -1
    bool isDragging() const { return dragging_; }       // any thread

    PatternEdits<Phrase> phrases;

private:
    void select(int index);
    void beginDrag(int slot);
    void dragStep();
    // Calls change(phrase) as an edit of the drag's phrase, as that was when the drag began, if it has this note.
    template <typename Change>
    void editFromOrigin(int slot, int note, Change change);
    template <typename Change>
    void editNote(int slot, int note, Change change);
    void dragLane(const EditCommand& command, const EditSettings& settings, float defaultVelocity);
    void operate(int operation, const EditSettings& settings, Phrase& phrase);

    std::function<void()> selectionChanged_;
    Phrase clipboard_;
    int selected_ = -1, lastInserted_ = -1;
    Relaxed<bool> dragging_ = false;
    bool dragCancelled_ = false;
    int lastLaneValue_ = 50;
    std::optional<Recorded> heldNote_;
    Noise noise_;
    std::unique_ptr<MonoPianoRollView> view_;  // from the first look on
};

}  // namespace Zov::N4::pianoRoll
