// Band-limited impulses that begin between two frames, on their way into a signal.
#pragma once

#include <algorithm>
#include <array>

// One impulse of `length` frames, as it looks 0, 1/64 ... 1 frame after it began.
constexpr int impulsePhases = 64;
template <int length>
using ImpulseTable = std::array<std::array<float, length>, impulsePhases + 1>;

// The owner adds impulses and reads one value a frame. Value is float, or Lanes for four signals.
template <typename Value, int length>
class ImpulseBuffer {
public:
    // `fraction`: how much of a frame has passed since its moment. Limited to 0..1; what isn't a number counts as 0.
    void add(const ImpulseTable<length>& table, float fraction, Value height) {
        const float place = (fraction > 0 ? std::min(fraction, 1.0f) : 0.0f) * impulsePhases;
        const int phase = std::min(static_cast<int>(place), impulsePhases - 1);
        const float share = place - static_cast<float>(phase);
        const float *const before = table[phase].data(), *const after = table[phase + 1].data();
        float impulse[length];  // apart from the sum below, so that both loops work on several frames at once
        for (int i = 0; i < length; ++i) impulse[i] = before[i] + (after[i] - before[i]) * share;
        Value* const ahead = &pending_[position_];
        for (int i = 0; i < length; ++i) ahead[i] += height * impulse[i];
    }

    Value next() {
        const Value value = pending_[position_];
        if (++position_ == length) {
            for (int i = 0; i < length; ++i) {
                pending_[i] = pending_[length + i];
                pending_[length + i] = Value{};
            }
            position_ = 0;
        }
        return value;
    }

    void clear() { *this = {}; }

private:
    Value pending_[2 * length] = {};  // twice the length, so that an impulse never wraps
    int position_ = 0;
};
