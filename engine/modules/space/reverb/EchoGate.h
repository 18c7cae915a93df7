// The tail of a gated reverb: evenly spaced echoes of equal level that all stop one gate length after the sound.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "engine/dsp/DelayRing.h"

namespace Zov::N4 {

// Four combs keep running sums: a sample is added once, goes round, and is taken out again a gate length later, which
// is a whole number of rounds for each. They count in whole steps of 2^-18, so that what is taken out is exactly what
// was added; rounding errors would go round for ever.
class EchoGate {
public:
    struct Output {
        float left = 0, right = 0;
    };

    void resize(int longestGate) { line_.resize(std::max(longestGate, longestShortGate) * 8 / 5); }
    void clear() {
        line_.clear();
        closedFor_ = 0;
    }

    // Takes a length near the wanted one, in frames, and tells the multiplier of its row. A gate that holds sound has
    // to be cleared or closed then.
    int setLength(float wanted) {
        const int frames = static_cast<int>(wanted);
        const bool isLong = wanted > longestShortGate;
        const Row& row = rows[isLong ? 2 : std::clamp(frames / 1100, 0, 6)];
        const int multiplier = isLong ? frames / row.lengths[0] : row.multiplier;
        for (int i = 0; i < 5; ++i) places_[i + 1] = places_[i] + multiplier * row.lengths[i];
        return multiplier;
    }

    // Silent while `lead` frames of all-passes before it settle and its own sums run empty.
    void close(int lead) { closedFor_ = std::max(lead + places_[4], places_[5]); }

    Output process(float x) {
        line_.advance();
        if (closedFor_ > 0) {
            --closedFor_;
            line_[0] = 0;
            return {};
        }
        line_[0] = static_cast<std::int32_t>(std::clamp(x, -loudest, loudest) * steps);
        const std::int32_t change = line_[0] - line_[places_[1]];
        float sums[4];
#pragma GCC unroll 4
        for (int comb = 0; comb < 4; ++comb) {
            const std::int32_t sum = line_[places_[comb + 2]];
            line_[places_[comb + 1]] = sum + change;
            sums[comb] = static_cast<float>(sum);
        }
        const float common = sums[0] + static_cast<float>(change) - sums[1];
        return {(common + sums[3]) * (1 / steps), (common + sums[2]) * (1 / steps)};
    }

private:
    struct Row {
        int multiplier;
        int lengths[5];  // of the gate and the four combs
    };
    static constexpr Row rows[] = {
        {1, {1512, 378, 252, 216, 168}}, {1, {1680, 336, 280, 240, 210}}, {1, {2520, 504, 360, 315, 280}},
        {1, {3465, 693, 495, 385, 315}}, {2, {2520, 504, 360, 315, 280}}, {2, {3465, 693, 495, 385, 315}},
        {3, {2520, 504, 360, 315, 280}},
    };
    static constexpr int longestShortGate = 7560;
    static constexpr float steps = 1 << 18, loudest = 512;  // eleven echoes of the loudest still fit a sum

    DelayRingOf<std::int32_t> line_;  // the gate's delay, then the combs, each from one place to the next
    std::array<int, 6> places_{};
    int closedFor_ = 0;
};

}  // namespace Zov::N4
