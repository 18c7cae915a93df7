// The editing side of the loop automator: the pattern with its selection, an editor's commands, undo.
#pragma once

#include <bitset>

#include "engine/dsp/Noise.h"
#include "engine/modules/midi/automation/LanePattern.h"
#include "engine/patterns/UndoSnapshotRing.h"

namespace Zov::N4::automation {

inline constexpr int visibleLanes = 4;

struct LaneCommand {
    enum Code : std::int32_t {
        Click = 1,  // turns a point off, but not the one that this gesture turned on; modifier 1: its value to 0
        TurnOn,
        TurnOff,
        BeginGesture,
        TogglePingPong,
        ToggleHostLoop,
        ToggleGlide,
        ViewDown,
        ViewUp,
        ViewRow,
        DragValues,  // by `value` pixels; modifier 1: to 0, modifier 3: finely
        BeginDrag,   // modifier 2: of the whole lane
        SetPoint,
        SetLoopStart,
        SetLoopEnd,
        SetSpeed = 17,
        SelectRectangle,  // `value` is width + 256 x height
        Scroll,
        Shift,  // from where BeginShift found it, by steps + 256 x lanes in `value`; modifier 1: a copy
        BeginShift,
        Revert,
        Zero,  // these seven change the selected values
        Randomize,
        Flatten,
        Expand,
        Compress,
        RampUp,
        RampDown,
        SelectAll,
        TidySelection,
        SelectNothing,
        SelectFirstLane,
        Lift = SelectFirstLane + laneCount,  // keeps the selected points
        Drop,                                // writes them where the selection now begins
        Erase,
    };

    std::int32_t code = 0, row = 0, step = 0, value = 0;
    std::int32_t modifier1 = 0, modifier2 = 0, modifier3 = 0;
};

struct SelectionRect {
    std::int32_t firstStep, firstLane, endStep, endLane;
};

// What an editor draws of one lane: 215 words.
struct LaneDisplay {
    struct Step {
        std::int32_t on, value;
        std::int32_t stepsToNext, nextValue;  // of the next point that is on; 0 outside the loop or without one
    };
    std::int32_t active, loopStart, loopEnd, speedIndex, pingPong, glide, followsHostLoop, pointsInLoop;
    std::array<Step, stepCount> steps;
    std::int32_t unused[79];
};
static_assert(sizeof(LaneDisplay) == 215 * 4);

LaneDisplay displayOf(const LaneRecord& lane);

class LaneEditor {
public:
    // What a command has changed.
    enum Outcome : unsigned { Selection = 1, Pattern = 2, ManyPoints = 4 };

    const LanePattern& pattern() const { return pattern_; }
    void load(const LanePattern& pattern);

    // All but the commands that move the view. `lane` needn't exist.
    unsigned execute(const LaneCommand& command, std::int64_t lane);
    std::vector<SelectionRect> selectionRects() const;  // they don't overlap

    bool canUndo() const { return undo_.canUndo(); }
    bool canRedo() const { return undo_.canRedo(); }
    bool step(bool redo);  // false when there is no such step

private:
    using Cells = std::array<std::bitset<stepCount>, laneCount>;
    struct Snapshot {
        LanePattern pattern;
        Cells selection;
    };

    unsigned editLane(const LaneCommand& command, int lane);
    unsigned editPoint(const LaneCommand& command, int lane);
    unsigned editSelected(const LaneCommand& command);
    void select(std::int64_t step, std::int64_t lane, int width, int height);
    void copySelected(const Snapshot& from, int steps, int lanes);
    void shift(const LaneCommand& command);
    void transform(int code);

    LanePattern pattern_, loaded_;
    Cells selection_;
    UndoSnapshotRing undo_;
    int gesture_ = 0;
    int lastTurnedOn_ = -1;  // step
    float draggedValue_ = 0;
    std::optional<LanePattern> dragOrigin_;  // while the selection's values are dragged
    std::optional<Snapshot> shiftOrigin_, lifted_;
    Noise noise_;
};

}  // namespace Zov::N4::automation
