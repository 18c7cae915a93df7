// The results of one series of randomizing, to step back and forth through. Editing side only.
#pragma once

#include <deque>

#include "engine/patterns/Image.h"

namespace Zov::N4 {

class SnapshotHistory {
public:
    explicit SnapshotHistory(int capacity) : capacity_(capacity) {}  // so at most capacity - 1 steps back

    void restart(ImageView state);  // a new series: this is its base and its first snapshot
    void push(ImageView state);     // in place of what redo() would have given; the very first one begins a series
    // The state to return to, valid until the next push; null when there is no such step.
    const Image* undo() { return undoSteps() > 0 ? &snapshots_[--current_] : nullptr; }
    const Image* redo() { return redoSteps() > 0 ? &snapshots_[++current_] : nullptr; }

    int undoSteps() const { return current_; }
    int redoSteps() const { return snapshots_.empty() ? 0 : static_cast<int>(snapshots_.size()) - 1 - current_; }
    const Image& base() const { return base_; }  // stays when the oldest snapshots make room; empty before a series

private:
    int capacity_;
    int current_ = 0;
    Image base_;
    std::deque<Image> snapshots_;
};

}  // namespace Zov::N4
