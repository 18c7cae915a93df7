// The twelve patterns of a part as the editing side keeps them: what was loaded, undo, the drag, the series of
// randomizing.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <type_traits>

#include "engine/patterns/SnapshotHistory.h"
#include "engine/patterns/UndoSnapshotRing.h"
#include "engine/patterns/sequencerKeys.h"
#include "framework/realtime.h"

namespace Zov::N4 {

// A Pattern is a value with `Image image() const` and `static std::optional<Pattern> read(ImageView)`. Slots must be
// valid; see isPatternSlot().
template <typename Pattern>
class PatternEdits {
public:
    // Every change ends in changed(slot): there the part publishes the pattern and tells its editor.
    PatternEdits(int randomizeSteps, std::function<void(int slot)> changed)
        : changed_(std::move(changed)), series_(randomizeSteps) {}

    const Pattern& operator[](int slot) const { return slots_[slot].pattern; }
    const Pattern& loaded(int slot) const { return slots_[slot].loaded; }  // what "revert" returns to

    // These two are no steps of their own; the next edit keeps the state that it finds.
    void load(int slot, const Pattern& pattern) { replace(slot, slots_[slot].loaded = pattern); }
    void replace(int slot, const Pattern& pattern) {
        endSeries();
        set(slot, pattern);
    }

    // Calls change(Pattern&) within the undo bracket, and answers what it does.
    template <typename Change>
    auto edit(int slot, Change change) {
        Pattern& pattern = slots_[slot].pattern;
        slots_[slot].undo.beforeEdit(pattern.image());
        if constexpr (std::is_void_v<decltype(change(pattern))>) {
            change(pattern);
            finishEdit(slot);
        } else {
            const auto result = change(pattern);
            finishEdit(slot);
            return result;
        }
    }
    void newGesture() { ++gesture_; }  // the edits of one are one step

    bool canUndo(int slot) const { return slots_[slot].undo.canUndo(); }
    bool canRedo(int slot) const { return slots_[slot].undo.canRedo(); }
    void undo(int slot) {
        endSeries();
        // What replaced the last edit's result is taken back first.
        if (canUndo(slot)) slots_[slot].undo.beforeEdit(slots_[slot].pattern.image());
        restore(slot, slots_[slot].undo.undo());
    }
    void redo(int slot) {
        endSeries();
        restore(slot, slots_[slot].undo.redo());
    }

    // A drag stays with the slot and the state that it began with.
    struct Drag {
        int slot;
        Pattern origin;
    };
    void beginDrag(int slot) { drag_ = {slot, slots_[slot].pattern}; }
    void endDrag() { drag_.reset(); }
    const std::optional<Drag>& drag() const { return drag_; }
    void cancelDrag() {  // back to the origin; the drag goes on
        if (drag_) edit(drag_->slot, [this](Pattern& pattern) { pattern = drag_->origin; });
    }

    // Calls generate(Pattern&) as an edit, on the pattern as it was before the first of the series.
    template <typename Generate>
    void randomize(int slot, Generate generate) {
        if (!isInSeries(slot)) series_.restart(slots_[slot].pattern.image());
        seriesSlot_ = slot;
        Slot& edited = slots_[slot];
        edited.undo.beforeEdit(edited.pattern.image());
        edited.pattern = Pattern::read(series_.base()).value_or(edited.pattern);
        generate(edited.pattern);
        series_.push(edited.pattern.image());
        edited.undo.push(edited.pattern.image(), gesture_);
        seriesGoesOn_ = true;
        changed_(slot);
    }
    void endSeries() { seriesGoesOn_ = false; }  // any thread; every other change does it too
    bool isInSeries(int slot) const { return seriesGoesOn_ && slot == seriesSlot_; }
    // Through the results of the last series, also after its end, but only in its own slot.
    int randomizeSteps(int slot, bool redo) const {
        return slot != seriesSlot_ ? 0 : redo ? series_.redoSteps() : series_.undoSteps();
    }
    void stepRandomize(int slot, bool redo) {
        if (slot == seriesSlot_) restore(slot, redo ? series_.redo() : series_.undo());
    }

private:
    struct Slot {
        Pattern pattern, loaded;
        UndoSnapshotRing undo;
    };

    void set(int slot, const Pattern& pattern) {
        slots_[slot].pattern = pattern;
        changed_(slot);
    }
    void restore(int slot, const Image* image) {
        if (const auto pattern = image ? Pattern::read(*image) : std::nullopt) set(slot, *pattern);
    }
    void finishEdit(int slot) {
        endSeries();
        slots_[slot].undo.push(slots_[slot].pattern.image(), gesture_);
        changed_(slot);
    }

    std::function<void(int slot)> changed_;
    std::array<Slot, patternSlots> slots_;
    int gesture_ = 0;
    std::optional<Drag> drag_;
    SnapshotHistory series_;
    int seriesSlot_ = -1;
    Relaxed<bool> seriesGoesOn_ = false;
};

}  // namespace Zov::N4
