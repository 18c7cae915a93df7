#include "engine/modules/midi/drumSteps/DrumStepPlayer.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "engine/patterns/groove.h"
#include "engine/patterns/phraseLists.h"
#include "framework/log.h"

namespace Zov::N4::drumSteps {
namespace {

constexpr int firstPadKey = 36, firstPatternKey = 60;
constexpr int firstPadNote = 48;
constexpr int padOfKey[] = {0, 2, 1, 3, 1, 7, 4, 7, 4, 6, 5, 6, 6, 9, 6, 8};  // as drums lie on most keyboards
constexpr Sync syncModes[] = {Sync::Bar, Sync::Sixteenth, Sync::Off};
constexpr double nothingPlayed = -std::numeric_limits<double>::infinity();

MidiEvent padEvent(int status, int pad, int velocity) {
    MidiEvent event = midiMessage(status, firstPadNote + pad, velocity);
    event.data3 = 1;
    event.gain = 1;
    return event;
}

}  // namespace

bool DrumStepPlayer::prepare(kxStreamInfo* stream) {
    N4MidiPartArp::prepare(stream);
    applyParameters();
    dropRequests();
    forgetKeys();
    stop();
    setPattern(0);
    active_ = switchedOn(Active);
    return true;
}

DrumStepPlayer::PadState DrumStepPlayer::padState(int pad) const {
    const bool muted = switchedOn(FirstMute + pad);
    if (switchedOn(FirstSolo + pad)) return muted ? SoloedAndMuted : Soloed;
    if (muted) return Muted;
    for (int other = 0; other < padCount; ++other)
        if (switchedOn(FirstSolo + other)) return BesideASolo;
    return Plays;
}

void DrumStepPlayer::requestStart() {
    requests_.take(ReleaseKey);
    requestedStart_.set(pattern_);
}

void DrumStepPlayer::requestStop() {
    setPlayButton(false);
    requestedStart_.take();
    requests_.raise(StopNow);
}

void DrumStepPlayer::setPlayButton(bool on) {
    playButton_ = on;
    notices_.raise(PlayStateChanged);
}

void DrumStepPlayer::dropRequests() {
    requests_.take();
    for (PendingValue* request : {&requestedStart_, &requestedSelection_, &requestedAudition_}) request->take();
    setPlayButton(false);
}

void DrumStepPlayer::takeRequests() {
    const double speedBefore = clock_.speed();
    clock_.update(*stream_, stepSpeeds[stepOf(Speed)]);
    followTempo();
    if (const bool active = switchedOn(Active); std::exchange(active_, active) != active) {
        forgetKeys();
        stop();
    }
    if (std::exchange(latch_, switchedOn(Latch)) && !latch_ && running_) {
        setPlayButton(false);
        if (held_.count() == 0) stop();
    }

    const unsigned requests = requests_.take();
    if (requests & ForgetKeys) held_.clear();
    if (requests & StopNow) stop();
    if ((requests & Resync) || clock_.speed() != speedBefore || steps_ != stepsPerBar()) resyncPads(0);
    if (const auto pattern = requestedStart_.take(); pattern && active_)
        pressPatternKey(editorPattern_ = *pattern, false);
    if (requests & ReleaseKey) releasePatternKey(editorPattern_);
    if (const auto request = requestedSelection_.take()) select(*request);
    if (const auto pad = requestedAudition_.take(); pad && plays(*pad)) {
        MidiEvent event = padEvent(MidiEvent::NoteStart, *pad, velocityOf(DrumPattern::Medium));
        event.releaseHeld = 1;
        N4MidiPart::midiIn(event);
    }
}

void DrumStepPlayer::blockActions() {
    takeRequests();
    if (stopPending_) stop();
}

void DrumStepPlayer::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    blockActions();
    guard_.setGuardTime(static_cast<float>(0.04 / clock_.speed()));
    renderBlock(in, out, frames, flags, offset);
    guard_.advance(static_cast<float>(frames) / stream_->sampleRate());
}

void DrumStepPlayer::renderSpan(float* const* in, float* const* out, int frames, int& flags, int offset) {
    N4MidiPartArp::renderSpan(in, out, frames, flags, offset);
    if (running_) position_ = position_ + frames * clock_.unitsPerSample();
}

bool DrumStepPlayer::midiIn(MidiEvent& event) {
    takeRequests();
    if (active_ && endsAll(event)) {
        forgetKeys();
        stop();
    }
    if (!active_ || !isKey(event)) {
        passOn(event);
    } else {
        passOnEnd(event);
        handleKey(event);
    }
    return true;
}

void DrumStepPlayer::handleKey(const MidiEvent& event) {
    const int padKey = event.data1 - firstPadKey, pattern = event.data1 - firstPatternKey;
    if (padKey >= 0 && padKey < std::ssize(padOfKey)) return playPadKey(padOfKey[padKey], event);
    if (pattern < 0 || pattern >= patternCount) return;
    if (startsNote(event))
        pressPatternKey(pattern, keepsPosition(event));
    else
        releasePatternKey(pattern);
}

void DrumStepPlayer::playPadKey(int pad, const MidiEvent& event) {
    if (endsNote(event)) {
        if (switchedOn(NoteOffResponse) && (plays(pad) || pressedPads_[pad]))
            send(MidiEvent::NoteOff, firstPadNote + pad, atOnce);
        pressedPads_.reset(pad);
    } else if (plays(pad)) {
        MidiEvent start = padEvent(MidiEvent::NoteStart, pad, event.data2);
        N4MidiPart::midiIn(start);
        pressedPads_.set(pad);
        notices_.raise(FirstPadHit << pad);
    }
}

void DrumStepPlayer::pressPatternKey(int pattern, bool keepPosition) {
    const bool othersHeld = held_.count() > held_.contains(pattern);
    if (!playButton_) held_.add(pattern);
    if (isChaining()) {
        chain_.add(pattern);
        notices_.raise(SelectionChanged);
        if (othersHeld || (playButton_ && running_ && chain_.memberCount() >= 2)) return;
    }
    const bool changes = setPattern(pattern);
    stopPending_ = false;
    if (!std::exchange(running_, true)) {
        notices_.raise(PlayStateChanged);
        jumpTo(startPosition(true, !stream_->playing()));
    } else if (changes) {
        jumpTo(startPosition(false, keepPosition));
    }
}

void DrumStepPlayer::releasePatternKey(int pattern) {
    held_.release(static_cast<std::uint8_t>(pattern));
    if (isChaining()) {
        chain_.remove(pattern);
        notices_.raise(SelectionChanged);
    }
    if (held_.count() == 0 && (std::exchange(stopsAtRelease_, false) || (!latch_ && !playButton_)))
        stopPending_ = running_;
}

void DrumStepPlayer::forgetKeys() {
    held_.clear();
    passedOn_.reset();
    pressedPads_.reset();
    stopsAtRelease_ = false;
}

void DrumStepPlayer::select(int request) {
    const int pattern = request % patternCount;
    notices_.raise(SelectionChanged);
    if (request < patternCount) {
        chain_.clear();
        if (isChaining()) chain_.add(pattern);
        if (setPattern(pattern)) jumpTo(position_);
        return;
    }
    if (isChaining() && chain_.contains(pattern))
        chain_.remove(pattern);
    else if (isChaining())
        chain_.add(pattern);
    if (!isChaining() || chain_.memberCount() == 0) setPattern(pattern);
}

// Whether it is another one.
bool DrumStepPlayer::setPattern(int pattern) {
    if (std::exchange(pattern_, pattern) == pattern) return false;
    notices_.raise(SelectionChanged);
    return true;
}

void DrumStepPlayer::tempoChanged(int flags, double jump) {
    takeRequests();
    if (flags & zovPlugin::Transport::Stopped) stop();
    if (std::abs(jump) <= 0.01 && !(flags & zovPlugin::Transport::Started)) return;
    const double synced = startPosition(false, false);
    if (isInStep(position_, synced, patterns[pattern_].length)) return;
    songHasJumped_ = running_;
    jumpTo(synced);
}

void DrumStepPlayer::patchDisabled() {
    stopsAtRelease_ = held_.count() > 0;
    stop();
}

void DrumStepPlayer::stop() {
    if (chain_.memberCount() > 0) notices_.raise(SelectionChanged);
    chain_.clear();
    running_ = stopPending_ = switchPending_ = chainArmed_ = false;
    position_ = 0.0;
    shownStep_ = 0;
    guard_.clear();
    queue_.execute(MidiOutQueue::Clear);
    send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    notices_.raise(PlayStateChanged | StepChanged);
}

double DrumStepPlayer::startPosition(bool starting, bool skipSync) const {
    return clock_.start(syncModes[stepOf(SyncMode)], starting, skipSync, position_, 0, patterns[pattern_].length);
}

void DrumStepPlayer::jumpTo(double position) {
    if (!running_) return;
    position_ = position;
    played_ = nothingPlayed;
    resyncPads(0, PhraseClock::catchUp);
}

// To the first step whose swung time is still to come, or at most `catchUp` ago.
void DrumStepPlayer::resyncPads(int offset, double catchUp) {
    steps_ = stepsPerBar();
    if (!running_) return;
    queue_.execute(MidiOutQueue::Clear);
    switchPending_ = false;
    passStart_ = position_ - foldInto(position_, patterns[pattern_].length);
    step_ = 0;
    while (straightTime() < played_ + 1e-6 || clock_.framesOf(swungTime() - position_ + catchUp) < 0) moveOn();
    scheduleStep(offset);
}

// The swing follows sixteenths, also among triplets.
double DrumStepPlayer::swungTime() {
    return straightTime() + wrapPosition(step_ * 4.0 / steps_, 0.25) * getParameter(GrooveDepth);
}

void DrumStepPlayer::moveOn() {
    if (++step_ < steps_) return;
    step_ = 0;
    passStart_ += patterns[pattern_].length;
}

void DrumStepPlayer::scheduleStep(int offset) {
    post({.kind = QueuedEvent::Own, .time = offset + std::max(clock_.framesOf(swungTime() - position_), 0)});
}

void DrumStepPlayer::handleQueuedEvent(QueuedEvent&, int offset) {
    // The next pattern of a chain counts its passes from the start, as if it had played all along.
    if (switchPending_) return resyncPads(offset, std::max(position_ - straightTime(), 0.0) + PhraseClock::catchUp);
    playStep(offset);
    songHasJumped_ = false;
    played_ = straightTime();
    const bool isLast = step_ == steps_ - 1;
    if (step_ > 0 && !isLast && isChaining()) chainArmed_ = true;
    moveOn();
    if (isLast && std::exchange(chainArmed_, false) && isChaining())
        switchPending_ = setPattern(chain_.after(pattern_));
    scheduleStep(offset);
}

int DrumStepPlayer::velocityOf(int level) {
    return 127 - static_cast<int>(getParameter(Dynamics) * 63 * static_cast<float>(DrumPattern::Full - level));
}

void DrumStepPlayer::playStep(int offset) {
    shownStep_ = step_;
    notices_.raise(StepChanged);
    for (int pad = 0; pad < padCount; ++pad) {
        const DrumPattern::Row& row = patterns[pattern_].rows[pad];
        const int level = row.active ? +row.steps[step_].level : +DrumPattern::Soft;
        if (!row.steps[step_].on || level == DrumPattern::Silent || !plays(pad)) continue;

        MidiEvent hit = padEvent(MidiEvent::Hit, pad, velocityOf(level));
        hit.releaseHeld = 1;
        hit.pan = 0.5f;
        hit.cutoff = hit.decay = 1;
        switch (guard_.check(static_cast<float>(offset) / stream_->sampleRate(), pad, hit.data2)) {
            case TriggerGuard::OtherId:
                send(MidiEvent::NoteOff, hit.data1, atOnce);
                if (!songHasJumped_) break;
                [[fallthrough]];  // the hit that was cut belongs to the place that the song has left
            case TriggerGuard::Accepted:
                N4MidiPart::midiIn(hit);
                notices_.raise(FirstPadHit << pad);
                break;
            case TriggerGuard::SameId:
                debugPrint(DebugMask::Sequencers, "DrumSeq: double trigger detected and blocked [ patt %d, lane %d ]",
                           currentPattern(), pad);
        }
    }
}

}  // namespace Zov::N4::drumSteps
