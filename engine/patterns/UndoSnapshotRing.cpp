#include "engine/patterns/UndoSnapshotRing.h"

#include <algorithm>
#include <chrono>

namespace Zov::N4 {

double UndoSnapshotRing::steadySeconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

bool UndoSnapshotRing::isCurrent(ImageView state) const {
    return !states_.empty() && std::ranges::equal(state, current());
}

const Image* UndoSnapshotRing::step(int back) {
    undone_ += back;
    open_.reset();
    return &current();
}

// What was undone stays in the ring; only its top becomes the state that the edit began with.
void UndoSnapshotRing::add(ImageView state) {
    Image added(state.begin(), state.end());
    if (undone_ == 1) states_.pop_back();  // that state lies right below
    if (undone_ > 1) states_.back() = current();
    undone_ = 0;
    states_.push_back(std::move(added));
    if (states_.size() > capacity) states_.pop_front();
}

void UndoSnapshotRing::beforeEdit(ImageView state) {
    if (isCurrent(state)) return;
    add(state);
    open_.reset();
}

void UndoSnapshotRing::push(ImageView state, int gesture, double seconds) {
    if (isCurrent(state)) return;
    if (open_ && (gesture == open_->gesture || seconds < open_->began + 2)) {
        states_.back().assign(state.begin(), state.end());
        return;
    }
    if (!states_.empty()) open_ = {gesture, seconds};  // the very first state is what undo returns to
    add(state);
}

}  // namespace Zov::N4
