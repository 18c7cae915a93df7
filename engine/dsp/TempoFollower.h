// For what waits a number of frames for its place in the song. It has to keep their fractions: those of a slow ramp add
// up.
#pragma once

#include <utility>

#include "framework/kxStreamInfo.h"

class TempoFollower {
public:
    // By which factor a wait has grown; exactly 1 while the tempo stays.
    double takeStretch(const kxStreamInfo& stream) {
        const double pace = stream.quarterNotesPerSample(), before = std::exchange(pace_, pace);
        return before > 0 ? before / pace : 1;
    }

private:
    double pace_ = 0;
};
