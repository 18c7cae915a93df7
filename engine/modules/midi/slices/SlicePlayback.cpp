#include "engine/modules/midi/slices/SlicePlayback.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/modules/midi/slices/sliceParts.h"
#include "framework/log.h"

namespace Zov::N4::slices {
namespace {

constexpr int eraseKey = 47, untransposedKey = 60;
constexpr int accentsKey = fourCharCode("acnt");  // asked of the owner: a level for each sixteenth

MidiEvent hitOf(const SliceEvent& event, int velocity) {
    MidiEvent hit = sliceHit(event.slice, velocity);
    hit.finePitch = std::round(24 * event.pitch);
    hit.releaseHeld = 1;
    hit.pan = event.get(EventValue::Pan);
    hit.cutoff = event.filter;
    hit.decay = event.decay;
    hit.spare[0] = 1;
    return hit;
}

}  // namespace

void SlicePlayback::publish(int slot, const SlicePattern& pattern) {
    played_.publish(slot, {pattern.loop, {pattern.events.begin(), pattern.events.end()}});
}

double SlicePlayback::editGrid() const {
    constexpr double grids[] = {0.00001, 0.0625, 0.125, 0.25, 1.0 / 12, 1.0 / 6, 1.0 / 3};
    return grids[stepOf(AutoGrid)];
}

std::optional<Loop> SlicePlayback::followPattern(int slot) {
    return played_.follow(slot) ? std::optional(played_.playing().loop) : std::nullopt;
}

void SlicePlayback::settingsChanged() {
    const double depth = getParameter(QuantizeDepth), grid = quantizeGrids[stepOf(QuantizeGrid)];
    if (depth != quantizeDepth_ || grid != quantizeGrid_) requestRelocation();
    quantizeDepth_ = depth;
    quantizeGrid_ = grid;
}

void SlicePlayback::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    PhrasePart::process(in, out, frames, flags, offset);
    blockStart_ += frames;
}

void SlicePlayback::keyDown(MidiEvent& event) {
    if (event.data1 < firstTriggerKey) return;
    if (isRecording()) {
        if (isPressedByEditor()) return;
        if (event.data1 == eraseKey) erasing_ = true;
        if (event.data1 >= firstSliceNote) record(event.data1 - firstSliceNote);
        return;
    }
    const int key = HeldKeys::noteOf(event);
    const bool choosesVariation = key < firstNoteKey;
    if (key < firstTriggerKey) return;
    if (!choosesVariation && noteRange() == NoteRange::PlayNotes) return passOn(event);

    hold(event, key);
    const int slot = choosesVariation ? key - firstTriggerKey : currentPattern();
    if (slot != currentPattern()) variationSwitched();
    if (!isRunning() || slot != currentPattern()) trigger(slot, keepsPosition(event));
    if (!choosesVariation) {
        transposition_ = key - untransposedKey;
        return;
    }
    if (switchedOn(KeyFollow) && slot != editedPattern()) show(slot);
    notices_.raise(PatternSelected);
}

void SlicePlayback::keyUp(MidiEvent& event) {
    if (!isRecording()) return PhrasePart::keyUp(event);
    if (event.data1 == eraseKey && !isPressedByEditor()) erasing_ = false;
    dropKey(event);
}

// An analysis may have put the loop's first slice a hair before its start.
auto SlicePlayback::startInLoop() const {
    return [start = loop().start](const SliceEvent& event) {
        return event.position >= start - 0.01f ? std::max(event.position, start) : event.position;
    };
}

void SlicePlayback::locate() {
    const auto& events = played_.playing().events;
    if (events.empty() && !isRecording()) return stop();
    queue_.execute(MidiOutQueue::Clear);
    if (std::exchange(isFresh_, false)) markStruck(loop().start - 1e-6);  // no pass came before this one
    schedule(findNext(events, startInLoop()));
}

void SlicePlayback::schedule(int index) {
    if (index < 0) return;
    plannedTime_ = shifted(played_.playing().events[index].position);
    post({.kind = QueuedEvent::NoteStart,
          .time = std::max(frameAt(plannedTime_), now()),
          .id = index,
          .values = {accent()}});
}

int SlicePlayback::accent() {
    const auto accents = context() ? ask<GrooveTable>(*context()->patch, accentsKey) : std::nullopt;
    const double level = accents ? tableOffset(accents->data(), position(), 4) : 1;
    return level > 0 ? static_cast<int>(127 * std::min(level, 1.0)) : 0;
}

void SlicePlayback::handleQueuedEvent(QueuedEvent& entry, int) {
    const auto& events = played_.playing().events;
    const SliceEvent& event = events[entry.id];
    lastStruck_ = entry.id;
    notices_.raise(SoundingChanged);

    const double ahead = plannedTime_ - position();
    const int next = stepOn(events, startInLoop(), entry.id);
    schedule(next);
    if (event.has(SliceEvent::Muted) || wasJustRecorded(event)) return;
    if (isRecording() && erasing_)
        recorded_.push({currentPattern(), event.position, event.slice, true});
    else
        play(entry.id, entry.values[0], (next < 0 ? loop().start : plannedTime_) - position() - ahead);
}

// `room`: units until the next slice.
void SlicePlayback::play(int index, int fullVelocity, double room) {
    const SliceEvent& event = played_.playing().events[index];
    MidiEvent hit = hitOf(event, event.velocity(fullVelocity));
    if (hit.data2 == 0) return send(MidiEvent::NoteOff, hit.data1, atOnce);
    if (noteRange() == NoteRange::Transpose) hit.finePitch += static_cast<float>(transposition());
    if (event.has(SliceEvent::Reversed)) hit.start = static_cast<float>(std::max(room, 0.0) / clock().speed());

    const auto answer = checkRepeat(index, hit.data1);
    if (answer == TriggerGuard::SameId)
        return debugPrint(DebugMask::Sequencers, "SliceSeq: double trigger detected and blocked [ patt %d, eve %d ]",
                          currentPattern(), index);
    if (answer == TriggerGuard::OtherId) send(MidiEvent::NoteOff, hit.data1, atOnce);
    N4MidiPart::midiIn(hit);
}

void SlicePlayback::audition(int slice) {
    const SliceEvent event{.slice = slice};
    MidiEvent hit = hitOf(event, event.velocity());
    N4MidiPart::midiIn(hit);
}

void SlicePlayback::stopped() {
    isFresh_ = true;
    lastStruck_ = -1;
    erasing_ = false;
    justRecorded_ = {};
}

void SlicePlayback::record(int slice) {
    if (!isRunning()) trigger(currentPattern());
    const Loop played = loop();
    const double grid = editGrid();
    double line = onGrid(std::clamp<double>(loopPosition(), played.start, played.end - 0.05), grid);
    if (line > played.end - 1e-4 || line < played.start) line = played.start;  // a key just before the next pass
    const auto position = static_cast<float>(line);
    recorded_.push({currentPattern(), position, slice, false});
    *std::ranges::min_element(justRecorded_, {}, &JustRecorded::until) = {
        position, slice, blockStart_ + now() + clock().framesOf(played.length() / 2)};
    audition(slice);
}

bool SlicePlayback::wasJustRecorded(const SliceEvent& event) const {
    return std::ranges::any_of(justRecorded_, [&](const JustRecorded& recorded) {
        return blockStart_ + now() < recorded.until && recorded.slice == event.slice &&
               recorded.position == event.position;
    });
}

}  // namespace Zov::N4::slices
