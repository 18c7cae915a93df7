// The morph field: four stored states in its corners, and a path along which the position may travel.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "synth/parameters.h"

namespace Zov::Spectral {

constexpr int morphValueCount = 19, cornerCount = 4, pathCapacity = 16;

struct MorphPoint {
    float x = 0, y = 0;  // 0..1, y upwards
};

// The parameters that the corners store, in their order there, and the switches that let each take part.
extern const std::array<int, morphValueCount> morphParameters, morphSwitches;

constexpr MorphPoint cornerPlaces[cornerCount] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};  // A to D

// Also the content of a morph file: its layout is fixed.
struct MorphBlock {
    std::int32_t complete = 0;  // all corners are stored
    float corners[cornerCount][morphValueCount] = {};
    std::int32_t marks[cornerCount] = {};  // the corner is stored
    float x[pathCapacity] = {}, y[pathCapacity] = {};
    std::int32_t pointCount = 0;
    float lengths[pathCapacity - 1] = {};  // of the segments between the points
    float speeds[pathCapacity] = {};       // of the segments: 0.5 neutral, 0 a quarter, 1 four times as fast

    MorphBlock();
    void repair();   // of a block from outside: whatever it holds, afterwards it is safe to use
    void measure();  // the lengths

    // The 19 values at a position; none when no corner has a say there. A single corner speaks only for itself.
    std::optional<std::array<float, morphValueCount>> blend(MorphPoint position) const;

    // Editing; false when there is nothing to do. A new point gets the given index.
    bool insertPoint(int index, MorphPoint point);
    bool movePoint(int index, MorphPoint point);
    bool removePoint(int index);
    bool setSpeed(int segment, float speed);

    int segmentCount() const { return pointCount > 1 ? pointCount - 1 : 0; }
    MorphPoint pointAt(int segment, float share) const;
    // Where a traveller is after this share of the whole time, 0..1. Needs a segment.
    MorphPoint pointOnPath(float position) const;
    // The height of the path above x, as if it were an envelope. Needs a segment.
    MorphPoint pointAbove(float x) const;
};
static_assert(sizeof(MorphBlock) == 580);

// What the field draws and hit-tests: for each segment its length, its share of the travel, and where on it, 0..1, it
// starts and ends.
struct MorphSegments {
    float length[pathCapacity] = {}, share[pathCapacity] = {}, start[pathCapacity] = {}, end[pathCapacity] = {};

    explicit MorphSegments(const MorphBlock& block);
};
static_assert(sizeof(MorphSegments) == 256);

// The journey by itself. Audio thread.
class MorphTravel {
public:
    enum Loop { Forward, Reverse, Bounce, Once, Random };

    void restart() {
        phase_ = 0;
        back_ = false;
    }
    // Moves on by a share of the whole path; answers the place, 0..1.
    float advance(float share, int loop, const MorphBlock& block);

private:
    float phase_ = 0;
    bool back_ = false;  // every other round of a bounce
    int segment_ = 0;    // of a random journey
};

}  // namespace Zov::Spectral
