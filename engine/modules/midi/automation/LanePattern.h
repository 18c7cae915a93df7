// The twelve lanes of the loop automator, laid out as in their image.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "engine/patterns/Image.h"

namespace Zov::N4::automation {

inline constexpr int laneCount = 12, stepCount = 32;
inline constexpr std::array stepLengths = {0.125, 1.0 / 6, 0.25, 1.0 / 3, 0.5, 2.0 / 3, 1.0};  // units

struct LanePoint {
    std::int32_t on = 0;
    float value = 0;  // -100..100

    float normalised() const { return value * 0.005f + 0.5f; }
};

// A step, and the way in which a lane passes it.
struct LanePlace {
    int step = 0;
    bool isReverse = false;

    LanePlace turned() const { return {step, !isReverse}; }
};

struct LaneRecord {
    enum Flag : std::int32_t { PingPong = 1, FollowsHostLoop = 2 };

    std::int32_t active = 0;  // whether any point is on
    std::int32_t reserved = 0;
    std::int32_t speedIndex = 2;
    std::int32_t flags = 0;
    std::int32_t glide = 0;
    std::int32_t loopStart = 0, loopEnd = 16;  // the second is the step after the last
    std::array<LanePoint, stepCount> points;

    bool has(Flag flag) const { return flags & flag; }
    double stepLength() const { return stepLengths[speedIndex]; }
    int loopLength() const { return loopEnd - loopStart; }

    // These take places within the loop. A ping-pong lane plays the steps at its turns twice.
    LanePlace after(LanePlace place) const;
    LanePlace before(LanePlace place) const;

    struct Neighbour {
        int step, distance;
    };
    // The nearest point that is on, in the order of play; it may be the same one again.
    std::optional<Neighbour> nextPoint(LanePlace place) const { return search(place, &LaneRecord::after); }
    std::optional<Neighbour> previousPoint(LanePlace place) const { return search(place, &LaneRecord::before); }

private:
    std::optional<Neighbour> search(LanePlace place, LanePlace (LaneRecord::*go)(LanePlace) const) const;
};

struct LanePattern {
    std::array<LaneRecord, laneCount> lanes;

    // Takes the older, longer form too. Nothing for another length; a lane whose settings can't be gets the defaults.
    static std::optional<LanePattern> read(ImageView image);
    ImageView image() const { return std::as_bytes(std::span(lanes)); }

    void updateActivity();
};
static_assert(sizeof(LanePattern) == 3408);

}  // namespace Zov::N4::automation
