// A read between frames whose delay changes evenly, for speeds near 1.
#pragma once

#include <algorithm>

#include "engine/dsp/Lanes.h"
#include "engine/modules/voice/pitch/SoundRing.h"

namespace Zov::N4 {

// Reads as readRingInterpolated() does, four frames at once. Their places keep within two frames of a row of four, so
// all lie on the straight lines between four rows that follow each other.
class MovingRead {
public:
    static constexpr int longestRun = 32, longestRead = 8;  // frames: from `time` on; of the history at once

    // `deviation` is the speed less 1, between -1/3 and 1/3; `delay` that of the frame at `time`.
    MovingRead(const SoundRing& history, SoundRing::Time time, double delay, float deviation)
        : history_(history), deviation_(deviation), width_((1 + deviation) / 2) {
        const int whole = static_cast<int>(delay) + longestRun;  // so that offsets stay above 0
        origin_ = time - static_cast<SoundRing::Time>(whole);
        const float lowest = std::min(3 * deviation, 0.0f);
        offset_ = static_cast<float>(whole - delay) - width_ + lowest;
        spread_ = Lanes{0, 1, 2, 3} * deviation - lowest;
    }

    Lanes fourFrom(int frame) const {
        const float offset = offset_ + deviation_ * static_cast<float>(frame);
        const int whole = static_cast<int>(offset);
        const Lanes older = spread_ + (offset - static_cast<float>(whole)), newer = older + width_;
        const float* const row = history_.from(origin_ + static_cast<SoundRing::Time>(frame + whole));
        const Lanes a = loadLanes(row), b = loadLanes(row + 1), c = loadLanes(row + 2), d = loadLanes(row + 3);
        const auto share = [](Lanes place) { return limited(place, 0, 1); };  // of a line that lies before it
        return a + a + (b - a) * (share(older) + share(newer)) + (c - b) * (share(older - 1) + share(newer - 1)) +
               (d - c) * share(newer - 2);
    }

private:
    const SoundRing& history_;
    SoundRing::Time origin_;
    float deviation_, width_, offset_;
    Lanes spread_;
};

}  // namespace Zov::N4
