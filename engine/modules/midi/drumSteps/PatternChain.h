// The drum patterns that play in turn, in the order in which they joined.
#pragma once

#include <algorithm>

#include "engine/modules/midi/drumSteps/DrumPattern.h"

namespace Zov::N4::drumSteps {

// The audio thread changes it; any thread may ask what it contains.
class PatternChain {
public:
    void add(int pattern) { order_[pattern] = ++joined_; }  // as the last one, also when it was in it
    void remove(int pattern) { order_[pattern] = 0; }
    void clear() {
        order_.fill(0);
        joined_ = 0;
    }

    bool contains(int pattern) const { return order_[pattern] > 0; }
    int memberCount() const { return patternCount - static_cast<int>(std::count(order_.begin(), order_.end(), 0)); }
    // After the last comes the first, as after one that isn't in it. Without a chain the pattern stays.
    int after(int pattern) const {
        const auto turnOf = [&](int other) { return std::pair(order_[other] <= order_[pattern], +order_[other]); };
        int next = -1;
        for (int other = 0; other < patternCount; ++other)
            if (contains(other) && (next < 0 || turnOf(other) < turnOf(next))) next = other;
        return next < 0 ? pattern : next;
    }

private:
    std::array<Relaxed<int>, patternCount> order_;  // 0: not in it
    int joined_ = 0;
};

}  // namespace Zov::N4::drumSteps
