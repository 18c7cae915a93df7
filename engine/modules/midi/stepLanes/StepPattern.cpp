#include "engine/modules/midi/stepLanes/StepPattern.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4::stepLanes {
namespace {

void limit(std::int32_t& field, int low, int high) {
    field = std::clamp(field, low, high);
}

void limitToList(std::int32_t& field, const auto& list) {
    limit(field, 0, static_cast<int>(std::size(list)) - 1);
}

}  // namespace

StepPattern::StepPattern() {
    for (int lane = 1; lane < laneCount; ++lane) lanes[lane].type = StepLane::Automation;
}

bool StepPattern::read(ImageView image) {
    if (image.size() > sizeof lanes) return false;
    std::ranges::copy(image, std::as_writable_bytes(std::span(lanes)).begin());
    for (StepLane& lane : lanes) {
        lane.active = lane.active != 0;
        lane.pingPong = lane.pingPong != 0;
        limit(lane.type, StepLane::Notes, StepLane::Automation);
        limitToList(lane.rate, stepRates);
        limit(lane.loopStart, 0, stepCount - 1);
        limit(lane.loopEnd, lane.loopStart + 1, stepCount);
        for (StepRecord& step : lane.steps) {
            step.on &= 1;
            limit(step.offset, -furthestOffset, furthestOffset);
            limit(step.velocity, 1, 127);
            limitToList(step.chord, voicings);
            limitToList(step.length, noteLengths);
            step.value = std::isnan(step.value) ? 0 : std::clamp(step.value, -1.0f, 1.0f);
        }
    }
    return true;
}

StepLane SharedLane::get() const {
    StepLane lane{active, type, rate, pingPong, loopStart, loopEnd};
    std::ranges::transform(steps, lane.steps.begin(), &Step::get);
    return lane;
}

void SharedLane::set(const StepLane& lane) {
    active = lane.active;
    type = lane.type;
    rate = lane.rate;
    pingPong = lane.pingPong;
    loopStart = lane.loopStart;
    loopEnd = lane.loopEnd;
    std::ranges::transform(lane.steps, steps.begin(), [](const StepRecord& step) {
        return Step{step.on, step.offset, step.velocity, step.chord, step.length, step.value};
    });
}

StepPattern SharedPattern::get() const {
    StepPattern pattern;
    std::ranges::transform(lanes, pattern.lanes.begin(), &SharedLane::get);
    return pattern;
}

void SharedPattern::set(const StepPattern& pattern) {
    for (int lane = 0; lane < laneCount; ++lane) lanes[lane].set(pattern.lanes[lane]);
}

}  // namespace Zov::N4::stepLanes
