#include "engine/patterns/SnapshotHistory.h"

namespace Zov::N4 {

void SnapshotHistory::restart(ImageView state) {
    base_ = Image(state.begin(), state.end());
    snapshots_.assign(1, base_);
    current_ = 0;
}

void SnapshotHistory::push(ImageView state) {
    if (snapshots_.empty()) return restart(state);
    Image snapshot(state.begin(), state.end());
    snapshots_.resize(current_ + 1);
    snapshots_.push_back(std::move(snapshot));
    if (++current_ < capacity_) return;
    snapshots_.pop_front();
    --current_;
}

}  // namespace Zov::N4
