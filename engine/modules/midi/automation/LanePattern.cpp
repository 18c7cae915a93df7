#include "engine/modules/midi/automation/LanePattern.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4::automation {
namespace {

struct OlderLane {
    struct Point {
        std::int32_t flags, unused[4];
        float value;
    };
    std::int32_t active, reserved, speedIndex, flags, glide, loopStart, loopEnd;
    Point points[stepCount];
};
static_assert(laneCount * sizeof(OlderLane) == 9552);

LaneRecord converted(const OlderLane& older) {
    LaneRecord lane{0, 0, older.speedIndex, older.flags, older.glide, older.loopStart, older.loopEnd, {}};
    for (int step = 0; step < stepCount; ++step)
        lane.points[step] = {older.points[step].flags, older.points[step].value};
    return lane;
}

void check(LaneRecord& lane) {
    if (lane.glide < 0 || lane.glide > 1 || lane.speedIndex < 0 || lane.speedIndex >= std::ssize(stepLengths) ||
        lane.loopStart < 0 || lane.loopStart >= lane.loopEnd || lane.loopEnd > stepCount)
        lane = {.flags = lane.flags, .points = lane.points};
    lane.reserved = 0;
    lane.flags &= LaneRecord::PingPong | LaneRecord::FollowsHostLoop;
    for (LanePoint& point : lane.points)
        point = {point.on & 1, std::isfinite(point.value) ? std::clamp(point.value, -100.0f, 100.0f) : 0};
}

}  // namespace

LanePlace LaneRecord::after(LanePlace place) const {
    if (place.isReverse) return place.step > loopStart ? LanePlace{place.step - 1, true} : place.turned();
    if (place.step + 1 < loopEnd) return {place.step + 1, false};
    return has(PingPong) ? place.turned() : LanePlace{loopStart, false};
}

LanePlace LaneRecord::before(LanePlace place) const {
    if (has(PingPong) || place.isReverse) return after(place.turned()).turned();
    return {(place.step > loopStart ? place.step : loopEnd) - 1, false};
}

std::optional<LaneRecord::Neighbour> LaneRecord::search(LanePlace place,
                                                        LanePlace (LaneRecord::*go)(LanePlace) const) const {
    for (int distance = 1; distance <= 2 * loopLength(); ++distance) {
        place = (this->*go)(place);
        if (points[place.step].on) return Neighbour{place.step, distance};
    }
    return {};
}

std::optional<LanePattern> LanePattern::read(ImageView image) {
    LanePattern pattern;
    if (image.size() == sizeof pattern) {
        takeFrom(image, pattern);
    } else {
        for (LaneRecord& lane : pattern.lanes) {
            OlderLane older;
            if (!takeFrom(image, older)) return {};
            lane = converted(older);
        }
    }
    for (LaneRecord& lane : pattern.lanes) check(lane);
    pattern.updateActivity();
    return pattern;
}

void LanePattern::updateActivity() {
    for (LaneRecord& lane : lanes) lane.active = std::ranges::any_of(lane.points, &LanePoint::on);
}

}  // namespace Zov::N4::automation
