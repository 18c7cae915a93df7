#include "engine/modules/midi/slices/RexPlayback.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/modules/midi/slices/sliceParts.h"
#include "engine/patterns/groove.h"
#include "engine/patterns/phraseLists.h"

namespace Zov::N4::slices {

bool RexPlayback::prepare(kxStreamInfo* stream) {
    N4MidiPartArp::prepare(stream);
    loopKeys_.clear();
    sliceKeys_.clear();
    stopsAtRelease_ = false;
    audition_.take();
    pitchState_.reset();
    stop();
    return true;
}

void RexPlayback::publish(int variation, const RexPattern& pattern) {
    played_.publish(variation, pattern);
    if (variation == 0) firstLoopEnd_ = pattern.loopEnd;
    changed();
}

int RexPlayback::splitKey() const {
    constexpr int keys[] = {0, 24, 36, 48, 60, 72, 84, 128};
    return keys[stepOf(SplitMode)];
}

double RexPlayback::loopEnd() const {
    const double whole = firstLoopEnd_;
    const int bars = stepOf(Length);
    return bars == 0 ? whole : std::min(whole, bars * barLengthOf(*stream_));
}

double RexPlayback::shifted(double time) const {
    time += realValue(SwingDepth) / 100 * wrapPosition(time, swingPeriods[stepOf(SwingMode)]);
    return time + realValue(QuantizeDepth) / 100 * quantizeOffset(time, quantizeGrids[stepOf(QuantizeGrid)]);
}

float RexPlayback::playPosition() const {
    return running_ ? static_cast<float>(foldInto(position_, loopEnd())) : -1;
}

void RexPlayback::takeRequests() {
    if (const auto slice = audition_.take()) play(*slice, 100, 0, true);
    if (!takeChange()) return;
    if (std::exchange(latch_, switchedOn(Latch)) && !latch_ && running_ && loopKeys_.count() == 0) stop();
    clock_.update(*stream_, stepSpeeds[stepOf(Speed)]);
    const Timing timing{clock_.unitsPerSample(), loopEnd(), getParameter(QuantizeDepth), getParameter(QuantizeGrid)};
    if (!played_.follow(stepOf(Variation)) && timing == timing_) return;
    moveBy(foldInto(position_, timing_.loopEnd) - position_);  // by the loop that it was counted in
    timing_ = timing;
    eventsInLoop_ = played_.playing().countBefore(timing_.loopEnd);
    if (running_) locate();
}

void RexPlayback::tempoChanged(int flags, double jump) {
    changed();
    takeRequests();
    if (flags & zovPlugin::Transport::Stopped) stop();
    if (!running_ || std::abs(jump) <= 0.01 || !followsSong()) return;
    const double place = placeInBar(*stream_, clock_.speed());
    if (isInStep(position_, place, timing_.loopEnd)) return;
    const double off = std::remainder(place - position_, timing_.loopEnd);
    if (std::abs(off) > PhraseClock::catchUp) return startPass();
    position_ = position_ + off;  // what was struck stays so
    locate(PhraseClock::catchUp);
}

void RexPlayback::patchDisabled() {
    stopsAtRelease_ = loopKeys_.count() > 0;
    if (!stopsAtRelease_) stop();
}

bool RexPlayback::midiIn(MidiEvent& event) {
    takeRequests();
    if (isKey(event)) {
        passOnEnd(event);
        startsNote(event) ? keyDown(event) : keyUp(event);
        return true;
    }
    if (event.status == MidiEvent::PitchState) pitchState_ = event;
    if (endsAll(event)) {  // a sequencer above sends it in place of its note-offs
        loopKeys_.clear();
        sliceKeys_.clear();
        if (std::exchange(stopsAtRelease_, false) || (running_ && !latch_)) stop();
    }
    passOn(event);
    return true;
}

void RexPlayback::keyDown(const MidiEvent& event) {
    const int key = HeldKeys::noteOf(event), split = splitKey();
    if (key < split) {
        if (key < RexPattern::firstKey || key - RexPattern::firstKey >= played_.playing().count()) return;
        sliceKeys_.press(event);
        return play(key - RexPattern::firstKey, event.data2);
    }
    loopKeys_.press(event.data1, std::min(key, HeldKeys::capacity - 1));
    velocity_ = event.data2;
    transposition_ = key - split - 24;
    if ((running_ && !switchedOn(Retrigger)) || played_.playing().count() == 0) return;
    running_ = true;
    startPass();
}

void RexPlayback::keyUp(const MidiEvent& event) {
    sliceKeys_.release(event.data1, [&](int key) {
        send(MidiEvent::NoteOff, firstSliceNote + key - RexPattern::firstKey, event.data2);
    });
    const int heldBefore = loopKeys_.count();
    loopKeys_.release(event.data1);
    if (heldBefore > 0 && loopKeys_.count() == 0 && (std::exchange(stopsAtRelease_, false) || !latch_)) stop();
}

// At the loop's start, or where the song is in its bar.
void RexPlayback::startPass() {
    position_ = followsSong() ? foldInto(placeInBar(*stream_, clock_.speed()), timing_.loopEnd) : 0;
    struck_ = -1;
    locate(PhraseClock::catchUp);
}

void RexPlayback::locate(double grace) {
    const auto& events = played_.playing().events;
    if (events.empty()) return stop();
    queue_.execute(MidiOutQueue::Clear);
    moveBy(foldInto(position_, timing_.loopEnd) - position_);
    for (int pass = 0; pass < 3; ++pass, moveBy(-timing_.loopEnd))
        for (int i = 0; i < eventsInLoop_; ++i)
            if (events[i].position > struck_ + 1e-9 &&
                clock_.framesOf(shifted(events[i].position) + grace - position_) >= 0)
                return schedule(i);
}

// The same moment, counted in another pass.
void RexPlayback::moveBy(double units) {
    position_ = position_ + units;
    struck_ += units;
}

void RexPlayback::schedule(int index) {
    const double time = shifted(played_.playing().events[index].position);
    post({.kind = QueuedEvent::NoteStart, .time = now_ + std::max(clock_.framesOf(time - position_), 0), .id = index});
}

void RexPlayback::handleQueuedEvent(QueuedEvent& entry, int) {
    const RexEvent& event = played_.playing().events[entry.id];
    if (!event.muted) {
        if (soundingSlice_) send(MidiEvent::NoteOff, firstSliceNote + *soundingSlice_, 0);
        soundingSlice_ = event.slice;
        play(event.slice, velocity_, static_cast<float>(transposition_) * getParameter(Keytrack));
    }
    lastStruck_ = entry.id;
    struck_ = event.position;
    const int next = (entry.id + 1) % eventsInLoop_;
    if (next == 0) moveBy(-timing_.loopEnd);
    schedule(next);
}

void RexPlayback::play(int slice, int velocity, float pitch, bool releasesOthers) {
    MidiEvent hit = sliceHit(slice, velocity);
    hit.slice = slice + 1;
    hit.finePitch = pitch;
    hit.releaseHeld = releasesOthers;
    N4MidiPart::midiIn(hit);
}

void RexPlayback::stop() {
    running_ = false;
    queue_.execute(MidiOutQueue::Clear);
    soundingSlice_.reset();
    lastStruck_ = -1;
    send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    if (auto again = pitchState_) N4MidiPart::midiIn(*again);
}

void RexPlayback::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    takeRequests();
    renderBlock(in, out, frames, flags, offset);
    now_ = 0;
}

void RexPlayback::renderSpan(float* const* in, float* const* out, int frames, int& flags, int offset) {
    N4MidiPart::process(in, out, frames, flags, offset);
    now_ += frames;
    if (running_) position_ = position_ + frames * clock_.unitsPerSample();
}

}  // namespace Zov::N4::slices
