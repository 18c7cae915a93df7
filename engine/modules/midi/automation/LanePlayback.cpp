#include "engine/modules/midi/automation/LanePlayback.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/patterns/groove.h"
#include "engine/patterns/phraseLists.h"

namespace Zov::N4::automation {
namespace {

constexpr int firstTriggerKey = 12;
constexpr int hostLoopLead = 5;  // frames: a lane is called back before it can take a step of its own

}  // namespace

bool LanePlayback::prepare(kxStreamInfo* stream) {
    N4MidiPartArp::prepare(stream);
    for (int lane = 0; lane < laneCount; ++lane) {
        stop(lane);
        lanes_[lane].enabled = false;
    }
    requests_.take();
    elapsed_ = 0;
    isInStep_ = false;
    lastHostTurn_.reset();
    return true;
}

void LanePlayback::requestTime(float laneTime) {
    requestedTime_ = laneTime;
    requests_.raise(TakeTime);
}

void LanePlayback::takeRequests() {
    const unsigned requests = requests_.take();
    if (played_.follow(0) || (requests & Resync)) takePattern(requests & Resync);
    if (takeChange()) takeSettings();
    for (int lane = 0; requests && lane < laneCount; ++lane) {
        if ((requests & TakeTime) && takesPart(lane)) runAt(lane, requestedTime_);
        if ((requests & (Resync | 1u << lane)) && isConstant(lane) && !isRunning(lane)) runAt(lane, timeToJoin(lane));
    }
}

void LanePlayback::takeSettings() {
    const PhraseClock before = clock_;
    clock_.update(*stream_, phraseSpeeds[stepOf(Speed)]);
    for (int index = 0; index < laneCount; ++index) {
        Lane& lane = lanes_[index];
        const bool wasEnabled = std::exchange(lane.enabled, switchedOn(Active) && switchedOn(FirstLaneActive + index));
        const auto mode = modeOf(index);
        const bool changesMode = std::exchange(lane.mode, mode) != mode;
        if (!isConstant(index) && (!lane.enabled || changesMode))
            stop(index);
        else if (isConstant(index) && (!wasEnabled || clock_.speed() != before.speed()))
            runAt(index, referenceTime());
        else if (changesMode)
            runAt(index, timeToJoin(index), true);
        else if (lane.plays && clock_.unitsPerSample() != before.unitsPerSample()) {
            queue_.execute(MidiOutQueue::CancelId, index);
            plan(index);
        }
    }
}

// Values are read when they are due, so most edits need nothing here.
void LanePlayback::takePattern(bool resync) {
    for (int index = 0; index < laneCount; ++index) {
        const Lane& lane = lanes_[index];
        const LaneRecord& record = recordOf(index);
        const bool isRetimed = record.stepLength() != lane.stepLength || record.loopStart != lane.loopStart ||
                               record.loopEnd != lane.loopEnd;
        if (lane.plays && !record.active) {
            stop(index);
        } else if (!lane.plays) {
            if (record.active && (lane.running || (isConstant(index) && !lanes_[index].hadPoints)))
                runAt(index, timeToJoin(index));
        } else if (isRetimed) {
            runAt(index, timeOf(index), true);
        } else if (resync) {
            queue_.execute(MidiOutQueue::CancelId, index);
            joinGlide(index);
            plan(index);
        }
        lanes_[index].hadPoints = record.active;
    }
}

void LanePlayback::tempoChanged(int flags, double jump) {
    changed();
    takeRequests();
    if (std::abs(jump) <= 0.01 && !(flags & zovPlugin::Transport::Started)) return;
    for (int lane = 0; lane < laneCount; ++lane)
        if (takesPart(lane)) runAt(lane, referenceTime());
}

void LanePlayback::patchDisabled() {
    takeRequests();
    for (int lane = 0; lane < laneCount; ++lane) stop(lane);
}

bool LanePlayback::midiIn(MidiEvent& event) {
    if (isKey(event)) {
        takeRequests();
        for (int index = 0; index < laneCount; ++index) {
            const Lane& lane = lanes_[index];
            if (!lane.enabled || lane.mode == Mode::Constant ||
                event.data1 != firstTriggerKey + stepOf(FirstKey + index))
                continue;
            if (startsNote(event) && !lane.running) runAt(index, timeToJoin(index));
            if (endsNote(event) && lane.mode == Mode::KeyHeld) stop(index);
        }
    } else if (endsAll(event)) {
        for (int lane = 0; lane < laneCount; ++lane)
            if (lanes_[lane].mode == Mode::KeyHeld) stop(lane);
    }
    return N4MidiPart::midiIn(event);
}

void LanePlayback::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    takeRequests();
    followHostLoop(frames);
    renderBlock(in, out, frames, flags, offset);
    now_ = 0;
}

void LanePlayback::renderSpan(float* const* in, float* const* out, int frames, int& flags, int offset) {
    N4MidiPart::process(in, out, frames, flags, offset);
    now_ += frames;
    elapsed_ += frames * clock_.unitsPerSample();
}

template <typename T>
std::optional<T> LanePlayback::askParent(int key) const {
    int length = 0;
    const void* const bytes = context() ? context()->patch->askParentPart(this, key, length) : nullptr;
    return exactValueOf<T>(bytes, length);
}

void LanePlayback::followHostLoop(int frames) {
    const auto position = askParent<float>(SequencerKey::Position);
    if (!std::exchange(isInStep_, position.has_value()) && position)
        for (int lane = 0; lane < laneCount; ++lane)
            if (const LaneRecord& record = recordOf(lane); record.has(LaneRecord::FollowsHostLoop) && takesPart(lane))
                runAt(lane, record.loopStart * record.stepLength() + *position);

    const auto left = position ? askParent<std::int32_t>(SequencerKey::FramesLeft) : std::nullopt;
    if (!left || *left < 0 || *left - hostLoopLead >= frames) return;
    const double turn = elapsed_ + *left * clock_.unitsPerSample();
    if (lastHostTurn_ && std::abs(clock_.framesOf(turn - *lastHostTurn_)) <= hostLoopLead) return;
    lastHostTurn_ = turn;
    post({.kind = QueuedEvent::Own, .time = std::max(*left - hostLoopLead, 0), .id = hostLoopId});
}

double LanePlayback::referenceTime() const {
    const auto position = askParent<float>(SequencerKey::Position);
    return position ? *position : placeInBar(*stream_, clock_.speed());
}

// It always rises: the way back lies behind the loop's end.
double LanePlayback::timeOf(int index) const {
    const Lane& lane = lanes_[index];
    const int steps = lane.place.isReverse ? 2 * lane.loopEnd - 1 - lane.place.step : lane.place.step;
    return steps * lane.stepLength - (lane.due - elapsed_);
}

double LanePlayback::timeToJoin(int lane) const {
    if (lanes_[lane].plays) return timeOf(lane);
    for (int other = 0; other < laneCount; ++other)
        if (lanes_[other].plays) return timeOf(other);
    return referenceTime();
}

// With `keepsWay` a lane on its way back stays on it.
void LanePlayback::runAt(int index, double time, bool keepsWay) {
    Lane& lane = lanes_[index];
    const LaneRecord& record = recordOf(index);
    const bool goesBack = keepsWay && lane.plays && lane.place.isReverse && record.has(LaneRecord::PingPong);
    if (!std::exchange(lane.running, true)) notices_.raise(LanesChanged);
    lane.plays = record.active;
    if (!lane.plays) return;

    lane.stepLength = record.stepLength();
    lane.loopStart = record.loopStart;
    lane.loopEnd = record.loopEnd;
    const int length = record.loopLength();
    const double steps = time / lane.stepLength, next = std::ceil(steps - 0.01);  // one that has just begun counts
    const int passed = static_cast<int>(foldInto(next - record.loopStart, goesBack ? 2 * length : length));
    lane.place = {record.loopStart + (passed < length ? passed : 2 * length - 1 - passed), passed >= length};
    lane.due = elapsed_ + (next - steps) * lane.stepLength;
    lane.cursor = lane.place.step;

    queue_.execute(MidiOutQueue::CancelId, index);
    aimAtStep(index);
    joinGlide(index);
    plan(index);
}

void LanePlayback::stop(int index) {
    Lane& lane = lanes_[index];
    if (!std::exchange(lane.running, false)) return;
    lane.plays = false;
    lane.cursor = -1;
    queue_.execute(MidiOutQueue::CancelId, index);
    notices_.raise(LanesChanged | CursorsMoved);
    if (!lane.drives) return;
    sendValue(index, 0.5f);
    context()->patch->driveAssignments(N4Patch::firstLaneSource + index, lane.drives = false);
}

void LanePlayback::handleQueuedEvent(QueuedEvent& entry, int) {
    if (entry.id == hostLoopId) {
        for (int lane = 0; lane < laneCount; ++lane)
            if (const LaneRecord& record = recordOf(lane); record.has(LaneRecord::FollowsHostLoop) && takesPart(lane))
                runAt(lane, record.loopStart * record.stepLength() - (*lastHostTurn_ - elapsed_));
        return;
    }
    Lane& lane = lanes_[entry.id];
    if (const bool isTick = entry.values[0]; isTick) {
        Glide& glide = *lane.glide;
        sendValue(entry.id,
                  std::lerp(glide.from, glide.to, static_cast<float>(glide.tick) / static_cast<float>(glide.ticks)));
        if (++glide.tick > glide.ticks) lane.glide.reset();
    } else {
        takeStep(entry.id);
    }
    if (lane.plays) plan(entry.id);
}

void LanePlayback::takeStep(int index) {
    Lane& lane = lanes_[index];
    const LaneRecord& record = recordOf(index);
    const int step = lane.place.step;
    if (record.points[step].on) {
        sendValue(index, record.points[step].normalised());
        activity_ = 10;
        lane.glide.reset();
        if (const auto next = record.glide ? record.nextPoint(lane.place) : std::nullopt)
            beginGlide(index, lane.due + lane.delay, step, *next);
    }
    lane.cursor = step;
    if (lane.mode == Mode::KeyTriggered && !lane.place.isReverse && step + 1 == record.loopEnd) return stop(index);
    lane.place = record.after(lane.place);
    lane.due += lane.stepLength;
    aimAtStep(index);
}

void LanePlayback::beginGlide(int index, double began, int step, const LaneRecord::Neighbour& next) {
    if (next.step == step) return;
    Lane& lane = lanes_[index];
    const auto& points = recordOf(index).points;
    const int ticksAStep = static_cast<int>(16 * lane.stepLength);
    lane.glide = {began, lane.stepLength / ticksAStep, points[step].normalised(), points[next.step].normalised(),
                  1,     next.distance * ticksAStep};
}

// A lane that comes in between two points glides as if it had passed the first.
void LanePlayback::joinGlide(int index) {
    Lane& lane = lanes_[index];
    const LaneRecord& record = recordOf(index);
    lane.glide.reset();
    if (!record.glide || record.points[lane.place.step].on) return;
    const auto last = record.previousPoint(lane.place), next = record.nextPoint(lane.place);
    if (!last || !next) return;
    beginGlide(index, lane.due - last->distance * lane.stepLength, last->step,
               {next->step, last->distance + next->distance});
    if (!lane.glide) return;
    const double passed = (elapsed_ - lane.glide->began) / lane.glide->interval + 1e-6;
    lane.glide->tick = static_cast<int>(std::clamp<double>(passed, 0, lane.glide->ticks));
}

void LanePlayback::aimAtStep(int index) {
    Lane& lane = lanes_[index];
    const auto groove =
        recordOf(index).points[lane.place.step].on ? askParent<GrooveTable>(SequencerKey::Groove) : std::nullopt;
    lane.delay = groove ? tableOffset(groove->data(), lane.place.step * lane.stepLength, clock_.barLength()) : 0;
    notices_.raise(CursorsMoved);
}

// One entry for each lane: its next step, or a tick of its glide before that.
void LanePlayback::plan(int index) {
    const Lane& lane = lanes_[index];
    const double step = lane.due + lane.delay;
    const double tick = lane.glide ? lane.glide->began + lane.glide->tick * lane.glide->interval : step;
    const bool isTick = lane.glide && tick <= step + 1e-9;
    post({.kind = QueuedEvent::Own,
          .time = std::max(frameOf(isTick ? tick : step), now_),
          .id = index,
          .values = {isTick}});
}

void LanePlayback::sendValue(int lane, float value) {
    if (!context()) return;
    // Each time: a patch makes its parts before its assignments.
    context()->patch->driveAssignments(N4Patch::firstLaneSource + lane, lanes_[lane].drives = true);
    context()->patch->applyAssignments(N4Patch::firstLaneSource + lane, value);
}

}  // namespace Zov::N4::automation
