// The edits of one pattern, as its states after each of them. Editing side only.
#pragma once

#include <deque>
#include <optional>

#include "engine/patterns/Image.h"

namespace Zov::N4 {

class UndoSnapshotRing {
public:
    static constexpr int capacity = 30;

    // Keeps the state when the ring doesn't know it: the first one, or one that came without an edit, as by loading.
    void beforeEdit(ImageView state);
    // The state after an edit. It joins the newest step when it is of the same gesture, or comes within two seconds of
    // that step's beginning.
    void push(ImageView state, int gesture, double seconds = steadySeconds());

    bool canUndo() const { return undone_ + 1 < static_cast<int>(states_.size()); }
    bool canRedo() const { return undone_ > 0; }
    // The state to return to, valid until the next edit; null when there is no such step.
    const Image* undo() { return canUndo() ? step(1) : nullptr; }
    const Image* redo() { return canRedo() ? step(-1) : nullptr; }
    void clear() { *this = {}; }

    static double steadySeconds();

private:
    struct OpenStep {
        int gesture;
        double began;
    };

    const Image& current() const { return states_[states_.size() - 1 - undone_]; }
    bool isCurrent(ImageView state) const;
    const Image* step(int back);
    void add(ImageView state);

    std::deque<Image> states_;
    int undone_ = 0;
    std::optional<OpenStep> open_;  // the newest, while edits may still join it
};

}  // namespace Zov::N4
