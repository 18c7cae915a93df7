// What the editing side and the audio thread leave for each other; see README.md in this folder.
#pragma once

#include <atomic>
#include <limits>
#include <optional>

namespace Zov::N4 {

// Things to do or to tell, a bit each: any thread raises them, one takes them. Raised twice is once. What was written
// before raise() is seen after take().
class PendingBits {
public:
    void raise(unsigned bits) { bits_.fetch_or(bits, std::memory_order_release); }
    unsigned take(unsigned wanted = ~0u) {  // those that were raised, which now no longer are
        return isRaised(wanted) ? bits_.fetch_and(~wanted, std::memory_order_acquire) & wanted : 0;
    }
    bool isRaised(unsigned bits) const { return bits_.load(std::memory_order_relaxed) & bits; }

private:
    std::atomic<unsigned> bits_{0};
};

// A request with a number, such as the pattern to start: the latest one counts.
class PendingValue {
public:
    void set(int value) { value_.store(value, std::memory_order_release); }
    std::optional<int> take() {
        const int value = isSet() ? value_.exchange(none, std::memory_order_acquire) : none;
        return value == none ? std::nullopt : std::optional(value);
    }
    bool isSet() const { return value_.load(std::memory_order_relaxed) != none; }

private:
    static constexpr int none = std::numeric_limits<int>::min();
    std::atomic<int> value_{none};
};

}  // namespace Zov::N4
