// Where the song stands, for all that keeps to its beat. Counts on evenly before bar 1, and stays in its range at any
// position. `frame` counts from the start of the process() call, not of its buffers.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "framework/kxStreamInfo.h"

// Quarter notes since bar 1.
inline double songTime(const kxStreamInfo& stream, int frame = 0) {
    return stream.position() - stream.positionOffset() + frame * stream.quarterNotesPerSample();
}

// A place on a grid of equal steps.
struct SongStep {
    explicit SongStep(double steps) {
        if (!(std::abs(steps) < 1e15)) return;  // further out a double knows no place within a step
        const double whole = std::floor(steps);
        number = static_cast<std::int64_t>(whole);
        passed = std::min(steps - whole, 1 - 1e-15);
    }
    int inCycle(int steps) const { return static_cast<int>((number % steps + steps) % steps); }  // 0..steps - 1

    std::int64_t number = 0;  // step 0 starts with bar 1, step -1 ends there
    double passed = 0;        // share of the step, from 0 to below 1
};

inline SongStep songStep(const kxStreamInfo& stream, double quarterNotesPerStep, int frame = 0) {
    return SongStep(songTime(stream, frame) / quarterNotesPerStep);
}

// Whether a jump of the song leaves such a grid where it was, as that of a cycle does.
inline bool keepsGrid(double jump, double quarterNotesPerStep) {
    return std::abs(std::remainder(jump, quarterNotesPerStep)) < 0.01;
}

// What is left of any number of cycles without the whole ones: from 0 to below 1, so it may be scaled to an index.
inline float phaseOf(double cycles) {
    return std::min(static_cast<float>(SongStep(cycles).passed), 0.99999994f);
}

inline float songPhase(const kxStreamInfo& stream, double cyclesPerQuarterNote, int frame = 0) {
    return phaseOf(songTime(stream, frame) * cyclesPerQuarterNote);
}

// The same for what begins with a step, at its first frame: a position that rounding has left a hair short of a step
// counts as on it. The grid lies `delay` quarter notes late.
inline SongStep songStepOfFrame(const kxStreamInfo& stream, double quarterNotesPerStep, int frame, double delay = 0) {
    return SongStep((songTime(stream, frame) + 1e-3 * stream.quarterNotesPerSample() - delay) / quarterNotesPerStep);
}

// The first frame from `frame` on with which a step begins. It may lie far behind the block.
inline int nextStepFrame(const kxStreamInfo& stream, double quarterNotesPerStep, int frame, double delay = 0) {
    const double ahead = (1 - songStepOfFrame(stream, quarterNotesPerStep, frame - 1, delay).passed) *
                         quarterNotesPerStep * stream.samplesPerQuarterNote();
    return frame - 1 + static_cast<int>(std::clamp(std::ceil(ahead), 1.0, 1e9));
}
