// For what waits a number of frames for its place in the song.
#pragma once

#include <cmath>
#include <utility>

#include "framework/kxStreamInfo.h"

class TempoFollower {
public:
    // By which factor a wait has grown; exactly 1 while the tempo stays. The tiny steps of a ramp add up first, or
    // they would be rounded away.
    double takeStretch(const kxStreamInfo& stream) {
        const double pace = stream.quarterNotesPerSample();
        if (std::abs(pace_ - pace) <= 1e-4 * pace) return 1;
        const double before = std::exchange(pace_, pace);
        return before > 0 ? before / pace : 1;
    }

private:
    double pace_ = 0;
};
