// A delay line, its reads between frames, and the all-pass stage that reverbs make of it.
#pragma once

#include <algorithm>
#include <bit>
#include <vector>

// Newest first: ring[n] was written n frames before ring[0]. The length is a power of two, so that any index, also a
// negative one, wraps by a mask and nothing can be read outside.
template <typename Cell>
class DelayRingOf {
public:
    // Makes room for ring[0] to ring[longestDelay] at least. Always clears; allocates only for a new length.
    void resize(int longestDelay) {
        mask_ = std::bit_ceil(static_cast<unsigned>(longestDelay) + 1) - 1;
        if (cells_.size() != mask_ + 1) cells_ = std::vector<Cell>(mask_ + 1);
        clear();
    }
    void clear() {
        std::fill(cells_.begin(), cells_.end(), Cell{});
        position_ = 0;
    }
    int length() const { return static_cast<int>(mask_) + 1; }

    void advance() { --position_; }  // all cells grow a frame older, and the oldest becomes ring[0]
    void push(Cell x) {
        advance();
        (*this)[0] = x;
    }
    Cell& operator[](int delay) { return cells_[(position_ + static_cast<unsigned>(delay)) & mask_]; }
    const Cell& operator[](int delay) const { return cells_[(position_ + static_cast<unsigned>(delay)) & mask_]; }

    // On the straight line between two frames. delay >= 0; reads up to one frame further.
    Cell linear(float delay) const {
        const int whole = static_cast<int>(delay);
        const Cell newer = (*this)[whole];
        return newer + ((*this)[whole + 1] - newer) * (delay - static_cast<float>(whole));
    }

private:
    std::vector<Cell> cells_ = std::vector<Cell>(1);
    unsigned position_ = 0, mask_ = 0;
};

using DelayRing = DelayRingOf<float>;

// The sum of the linear reads at `delay` and at `delay + width`: twice the signal, with highs that vary less while the
// delay moves. delay >= 0, width 0..1; reads up to two frames further. `base` adds whole frames to a delay whose
// fraction a float couldn't hold.
template <typename Cell>
Cell readRingInterpolated(const DelayRingOf<Cell>& ring, float delay, float width, int base = 0) {
    const int whole = static_cast<int>(delay), at = base + whole;
    const float fraction = delay - static_cast<float>(whole);
    const Cell first = ring[at], second = ring[at + 1];
    if (fraction + width > 1)
        return (1 - fraction) * first + (2 - width) * second + (fraction + width - 1) * ring[at + 2];
    return 2 * first + (2 * fraction + width) * (second - first);
}

// One frame of an all-pass around a delay: `delayed` is what leaves the delay, `entry` gets what enters it.
template <typename Value, typename Coefficient>
Value allPassStage(Value x, Coefficient coefficient, Value delayed, Value& entry) {
    const Value y = delayed - coefficient * x;
    entry = coefficient * y + x;
    return y;
}

// The same with the stretch of a ring from `from` to `to` as its delay. Several stages may share a ring, each starting
// where the one before it ends; the ring advances once a frame.
inline float allPassStage(float x, float coefficient, DelayRing& ring, int from, int to) {
    return allPassStage(x, coefficient, ring[to], ring[from]);
}
