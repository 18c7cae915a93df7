// The way of a part's patterns from the editing side to the audio thread, which plays a copy of one of them.
#pragma once

#include <array>

#include "engine/patterns/requests.h"
#include "engine/patterns/sequencerKeys.h"
#include "framework/realtime.h"

namespace Zov::N4 {

// Assigning a Played must not allocate: its notes stand in a boost::container::static_vector or an array.
template <typename Played, int slotCount = patternSlots>
class PublishedPatterns {
public:
    PublishedPatterns() {
        for (int slot = 0; slot < slotCount; ++slot) publish(slot, {});
    }

    void publish(int slot, const Played& pattern) {  // editing side
        slots_[slot].publish(std::make_unique<Played>(pattern));
        replaced_.raise(1u << slot);
    }

    // Audio thread. Makes playing() the newest pattern of that slot; false when it is already.
    bool follow(int slot) {
        if (!replaced_.take(1u << slot) && slot == slot_) return false;
        slot_ = slot;
        playing_ = *newest(slot);
        return true;
    }
    const Played& playing() const { return playing_; }
    auto newest(int slot) const { return typename RtPublished<Played>::Reader(slots_[slot]); }  // for a short look

private:
    std::array<RtPublished<Played>, slotCount> slots_;
    PendingBits replaced_;
    int slot_ = -1;
    Played playing_;
};

}  // namespace Zov::N4
