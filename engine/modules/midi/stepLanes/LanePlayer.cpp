#include "engine/modules/midi/stepLanes/LanePlayer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/patterns/phraseLists.h"

namespace Zov::N4::stepLanes {
namespace {

constexpr int firstPatternKey = 36, firstTransposeKey = 60;
constexpr int rootNote = 24;
constexpr double longestHumanizing = 0.7;  // steps

// As the list names them: here the last two have each other's table.
constexpr GrooveMode grooveModes[] = {GrooveMode::Swing32, GrooveMode::Swing16, GrooveMode::Swing8,
                                      GrooveMode::Swing4,  GrooveMode::Ahead,   GrooveMode::LaidBack};

// Semitones by degree above the scale's root.
constexpr int scaleCorrections[][12] = {
    {},                                       // chromatic
    {0, 1, 0, 1, 0, 0, 1, 0, 1, 0, 1, 0},     // major
    {0, 1, 0, 0, -1, 0, 1, 0, 0, -1, 0, -1},  // minor
    {0, 1, 0, 1, 0, 0, 1, 0, 1, 0, 0, -1},    // major with a flat seventh
    {0, 2, 1, 0, -1, 0, 0, 0, 2, 1, 0, -1},   // blues
};

bool isPatternKey(int key) {
    return isPatternSlot(key - firstPatternKey);
}

}  // namespace

// On the way back: where it would be had it gone straight on.
double LanePlayer::Lane::forwardPosition() const {
    return direction > 0 ? position : (2 * loopEnd - 1) * stepLength - position;
}

void LanePlayer::Lane::moveOn() {
    if (const int next = step + direction; next >= loopStart && next < loopEnd) {
        step = next;
    } else if (pingPong || direction < 0) {  // the step at the turn sounds again, one step later
        position = 2 * stepTime() + direction * stepLength - position;
        direction = -direction;
    } else {
        position -= (loopEnd - loopStart) * stepLength;
        step = loopStart;
    }
}

bool LanePlayer::prepare(kxStreamInfo* stream) {
    N4MidiPartArp::prepare(stream);
    // A lane's type belongs to its pattern; the parameter only changes it.
    for (int index = 0; index < ParameterCount; ++index)
        if (index < FirstLaneType || index >= Speed) setParameter(index, getParameter(index));
    requests_.take();
    forgetKeys();
    stop();
    noise_.restart();
    pattern_ = transpose_ = 0;
    active_ = switchedOn(Active);
    return true;
}

void LanePlayer::takeRequests() {
    const double speedBefore = clock_.speed();
    clock_.update(*stream_, stepSpeeds[stepOf(Speed)]);
    followTempo();
    if (const bool active = switchedOn(Active); std::exchange(active_, active) != active) {
        forgetKeys();
        stop();
    }
    if (std::exchange(latch_, switchedOn(Latch)) && !latch_ && running_ && held_.count() == 0) stop();
    const unsigned requests = requests_.take();
    if (requests & EndNotes) send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    if ((requests & ResyncLanes) || clock_.speed() != speedBefore) resyncLanes();
}

void LanePlayer::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    takeRequests();
    renderBlock(in, out, frames, flags, offset);
    if (!running_) return;
    const double passed = frames * clock_.unitsPerSample();
    basePosition_ += passed;
    for (Lane& lane : lanes_) lane.position += lane.direction * passed;
}

bool LanePlayer::midiIn(MidiEvent& event) {
    takeRequests();
    if (endsAll(event))  // as a sequencer above ends its notes
        while (held_.count() > 0) keyUp(held_.note(0));
    if (!active_ || !isKey(event)) {
        passOn(event);
        return true;
    }
    passOnEnd(event);
    if (startsNote(event))
        keyDown(event.data1);
    else
        keyUp(event.data1);
    return true;
}

void LanePlayer::keyDown(int key) {
    if (key >= firstTransposeKey) transpose_ = key % 12;
    if (!isPatternKey(key)) return;
    held_.add(key);
    const bool changes = key - firstPatternKey != pattern_;
    pattern_ = key - firstPatternKey;
    if (changes) redraw();
    if (!std::exchange(running_, true) || changes) resyncLanes();
}

void LanePlayer::keyUp(int key) {
    if (!isPatternKey(key)) return;
    held_.release(static_cast<std::uint8_t>(key));
    if (held_.count() == 0 && (std::exchange(stopsAtRelease_, false) || !latch_) && running_) stop();
}

void LanePlayer::forgetKeys() {
    held_.clear();
    passedOn_.reset();
    stopsAtRelease_ = false;
}

void LanePlayer::tempoChanged(int flags, double) {
    if (flags & zovPlugin::Transport::Stopped) stop();
}

void LanePlayer::patchDisabled() {
    stopsAtRelease_ = held_.count() > 0;
    if (!stopsAtRelease_) stop();
}

void LanePlayer::stop() {
    running_ = false;
    basePosition_ = 0;
    for (Lane& lane : lanes_) lane.runs = false;
    queue_.execute(MidiOutQueue::Clear);
    send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
}

void LanePlayer::resyncLanes() {
    if (!running_) return;
    queue_.execute(MidiOutQueue::CancelAllButNoteOffs);
    const SharedPattern& pattern = patterns_[pattern_];
    std::array<bool, laneCount> active;
    std::optional<double> leading;
    for (int i = 0; i < laneCount; ++i) {
        active[i] = pattern.lanes[i].active;
        if (!leading && active[i] && lanes_[i].runs) leading = lanes_[i].forwardPosition();
    }

    for (int i = 0; i < laneCount; ++i) {
        Lane& lane = lanes_[i];
        const SharedLane& edited = pattern.lanes[i];
        const bool joins = !std::exchange(lane.runs, active[i]);
        if (!lane.runs) continue;
        const double lastPlayed = lane.stepTime() - lane.direction * lane.stepLength;
        lane.stepLength = stepRates[edited.rate].quarterNotes;
        lane.loopStart = edited.loopStart;
        lane.loopEnd = std::max<int>(edited.loopEnd, lane.loopStart + 1);
        lane.pingPong = edited.pingPong;
        if (joins) {
            lane.position = leading.value_or(basePosition_);
            lane.direction = 1;
        }

        // It goes on behind the step that it played last, with the first one that is still to come.
        const double steps = joins ? lane.position / lane.stepLength - 0.01 : lastPlayed / lane.stepLength;
        const double next = lane.direction * (std::floor(lane.direction * steps + 1e-6) + 1);
        lane.step = lane.loopStart + static_cast<int>(foldInto(next - lane.loopStart, lane.loopEnd - lane.loopStart));
        lane.position += (lane.step - next) * lane.stepLength;
        while (!joins && timeToStep(lane, 1) < -0.01 * lane.stepLength) lane.moveOn();
        scheduleStep(i, 0);
    }
}

// From the block's start. The grooves delay a step in both directions.
double LanePlayer::timeToStep(const Lane& lane, double humanize) {
    const double straight = lane.stepTime(), bar = clock_.barLength();
    double time = straight + tableOffset(masterGroove_.data(), straight, bar) * getParameter(MasterGrooveDepth);
    time += grooveOffset(grooveModes[stepOf(Groove)], time, bar, nullptr) * getParameter(GrooveDepth);
    time += humanize * longestHumanizing * lane.stepLength * getParameter(HumanizeDepth);
    return lane.direction * (straight - lane.position) + (time - straight);
}

void LanePlayer::scheduleStep(int index, int offset) {
    Lane& lane = lanes_[index];
    const double humanize = noise_.unit(), now = offset * clock_.unitsPerSample();
    // What lies more than a step behind isn't made up for on one frame.
    double time = timeToStep(lane, humanize);
    for (; time < now - lane.stepLength; time = timeToStep(lane, humanize)) lane.moveOn();
    post({.kind = QueuedEvent::Own, .time = std::max(clock_.framesOf(time), offset), .id = index});
}

void LanePlayer::handleQueuedEvent(QueuedEvent& entry, int offset) {
    if (entry.kind != QueuedEvent::Own) return N4MidiPartArp::handleQueuedEvent(entry, offset);
    const int index = entry.id;
    const SharedLane& edited = patterns_[pattern_].lanes[index];
    const StepRecord step = edited.steps[lanes_[index].step].get();
    if (step.on && edited.type == StepLane::Notes && switchedOn(FirstLaneActive + index))
        playNoteStep(step, selectors_[index].octaveOrParameter, offset);
    lanes_[index].moveOn();
    scheduleStep(index, offset);
}

void LanePlayer::playNoteStep(const StepRecord& step, int octave, int offset) {
    // "From Master" is the first entry after it.
    const auto& corrections = scaleCorrections[std::max(stepOf(ScaleType) - 1, 0)];
    const int scaleRoot = std::max(stepOf(ScaleRoot) - 1, 0) - 3;  // the list begins with A
    const int end = offset + clock_.framesOf(noteLengths[step.length].quarterNotes);
    const auto play = [&](int interval) {
        int note = rootNote + step.offset + interval + transpose_ + 12 * octave;
        if (pitchClass(note) != transpose_) note += corrections[pitchClass(note - scaleRoot)];
        MidiEvent start = midiMessage(MidiEvent::NoteStart, note, step.velocity);
        start.data3 = 1;
        start.gain = 1;
        send(MidiEvent::NoteOff, note, 0);
        N4MidiPart::midiIn(start);
        queue_.execute(MidiOutQueue::CancelNoteOffs, start.data1);
        post({.kind = QueuedEvent::Midi, .time = end, .id = -1, .event = midiMessage(MidiEvent::NoteOff, note, 0)});
    };
    play(0);
    if (step.chord > 0) std::ranges::for_each(voicings[step.chord].intervals, play);
}

}  // namespace Zov::N4::stepLanes
