#include "engine/modules/midi/chords/ChordPlayer.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Zov::N4::chords {
namespace {

enum WrongNotes { Kept, Choked, Retuned };
enum Humanized { Velocity, Timing, Both };

// Ids in the queue; below them stand the codes, for the ends of their steps.
enum { NextStep = 256, Trigger, StrumNote };

constexpr int nearKeys = 3;  // semitones
constexpr int lowestBassLimit = 24;

// Frames, at every sample rate.
constexpr int releaseFrames = 100;
constexpr int keyWindow = 1200;
constexpr int settledChord = 5000;  // after which the keys are taken to be all there
constexpr int pause = 70000;

}  // namespace

ChordPlayer::ChordPlayer(kxDSP* owner, kxStreamInfo* stream)
    : PhrasePart(owner, stream,
                 {.grooveDepth = GrooveDepth,
                  .grooveMode = Groove,
                  .releaseFrames = releaseFrames,
                  .tellsBeat = false,
                  .grooveFollowsSpeed = false}) {}

bool ChordPlayer::prepare(kxStreamInfo* stream) {
    PhrasePart::prepare(stream);
    chord_ = Chord{};
    notices_.raise(ChordDefined);
    sharedVoicing_.fill(0);
    ledFrom_.reset();
    firstKeyAt_ = voicedAt_ = stoppedAt_ = std::nullopt;
    return true;
}

void ChordPlayer::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    PhrasePart::process(in, out, frames, flags, offset);
    framesBefore_ += frames;
}

void ChordPlayer::publish(int slot, const ChordPattern& pattern) {
    Played played;
    if (pattern.loop.length() >= 1) {
        played.loop = pattern.loop;
        std::ranges::copy_if(pattern.steps, std::back_inserter(played.steps),
                             [](const Step& step) { return step.code != 0; });
    }
    played_.publish(slot, played);
}

std::optional<Loop> ChordPlayer::followPattern(int slot) {
    return played_.follow(slot) ? std::optional(played_.playing().loop) : std::nullopt;
}

void ChordPlayer::keyDown(MidiEvent& event) {
    const int key = HeldKeys::noteOf(event);
    if (key < firstTriggerKey) return;
    keyVelocity_ = std::max<int>(held_.count() > 0 ? +keyVelocity_ : 0, event.data2);
    hold(event, key);
    keySpread_ =
        firstKeyAt_ ? static_cast<int>(std::min<std::int64_t>(frame() - *firstKeyAt_, settledChord)) : settledChord;
    if (keySpread_ == settledChord) firstKeyAt_ = frame();

    if (key >= firstNoteKey && stepOf(ChordMode) == Create) createKey_ = key;
    defineChord();
    if (key < firstNoteKey && key - firstTriggerKey != currentPattern()) {
        select(key - firstTriggerKey);
        relocate(Relocation::AfterKey);
    }

    if (isRunning() && triggerWindow() == 0)
        triggerChord();
    else if (!triggerAt_) {
        triggerAt_ = frame() + triggerWindow();
        post({.kind = QueuedEvent::Own, .time = now() + triggerWindow(), .id = Trigger, .ignoresTempo = true});
    }
}

int ChordPlayer::triggerWindow() const {
    if (stepOf(ChordMode) == Create || stepOf(CorrectMode) == Kept) return 0;
    if (stepOf(CorrectMode) == Choked) return isRunning() ? keyWindow * 4 / 3 : keyWindow;
    return isRunning() ? keyWindow : 0;
}

void ChordPlayer::defineChord() {
    if (stepOf(ChordMode) == Create) {
        if (createKey_) chord_ = chordInScale(*createKey_, scale(), stepOf(Add76), stepOf(Add9));
    } else {
        const Chord held = recognise(held_, firstNoteKey, nearKeys), found = held ? held : chord();
        chord_ = stepOf(ChordMode) == DetectAndCorrect ? corrected(found, scale()) : found;
    }
    notices_.raise(ChordDefined);
}

void ChordPlayer::triggerChord() {
    if (!chord()) return;
    const Voicing before = voicing_;
    revoice();
    if (isRunning()) {
        treatWrongNotes();
        if (voicing_ == before || stepWaits_) return;  // the present step plays it already, or is about to
        jumpTo(position());  // one that the groove brought forward was played with the old chord too
    } else {
        if (firstInLoop(played_.playing().steps, &Step::start) < 0) return;
        picker_ = {};
        startAt(syncedPosition(true));
    }
    relocate(Relocation::AfterKey);
}

void ChordPlayer::revoice() {
    ageVoiceLeading();
    voicedAt_ = frame();
    stoppedAt_.reset();
    voicing_ = nextVoicing();
    std::copy(voicing_.begin(), voicing_.end(), sharedVoicing_.begin());
}

Voicing ChordPlayer::nextVoicing() const {
    const VoicingRules rules{static_cast<ChordLayout>(stepOf(Spread)), lowestBassLimit + stepOf(BassLimit),
                             switchedOn(AutoInversion)};
    return voiceChord(chord(), rules, ledFrom_);
}

void ChordPlayer::ageVoiceLeading() {
    if (!ledFrom_ && voicedAt_ && frame() - *voicedAt_ > settledChord) ledFrom_ = voicing_;
    if (stoppedAt_ && frame() - *stoppedAt_ > pause) ledFrom_.reset();
}

void ChordPlayer::treatWrongNotes() {
    if (stepOf(CorrectMode) == Kept) return;
    const auto isWrong = [this](const Sounding& note) {
        return note.voice >= 0 && voicing_[note.voice] > 0 && voicing_[note.voice] != note.pitch;
    };
    for (auto found = notes_.begin(); (found = std::ranges::find_if(notes_, isWrong)) != notes_.end();) {
        const Sounding wrong = *found;
        if (stepOf(CorrectMode) == Choked) {
            endEverywhere(wrong.number);
            continue;
        }
        MidiEvent retune = midiMessage(MidiEvent::Retune, wrong.number, 0);
        retune.pitch = static_cast<float>(voicing_[wrong.voice] - wrong.pitch);
        N4MidiPart::midiIn(retune);
        for (Sounding& note : notes_)
            if (note.number == wrong.number) note.pitch = voicing_[wrong.voice];
    }
}

void ChordPlayer::settingsChanged() {
    // Latch may go off between a key's release and its trigger.
    if (triggerAt_ && !isRunning() && held_.count() == 0 && !switchedOn(Latch) && !editorHolds()) stop();

    const std::array settings = {stepOf(ChordMode), stepOf(Scale),     stepOf(Root),
                                 stepOf(Add76),     stepOf(Add9),      stepOf(Spread),
                                 stepOf(Transpose), stepOf(BassLimit), stepOf(AutoInversion)};
    if (std::exchange(voicedWith_, settings) == settings || !isRunning()) return;
    if (stepOf(ChordMode) != Detect) defineChord();
    revoice();
    relocate(Relocation::AfterKey);
}

void ChordPlayer::stopped() {
    triggerAt_.reset();
    notes_.clear();
    createKey_.reset();
    if (!stoppedAt_) stoppedAt_ = frame();
    notices_.raise(Stopped);
}

void ChordPlayer::locate() {
    const auto& steps = played_.playing().steps;
    if (firstInLoop(steps, &Step::start) < 0) return stop();
    queue_.execute(MidiOutQueue::CancelId, NextStep);
    // A chord that was on the beat gets that beat's step, though it had to wait for its keys.
    const double waited =
        std::min(triggerWindow() * clock().unitsPerSample(), std::max(position() - loop().start, 0.0));
    const bool isLate = std::exchange(stepWaits_, false) || isAfterKey();
    scheduleStep(findNext(steps, &Step::start, isLate ? waited : humanizedTiming()));
}

Touch ChordPlayer::touch() {
    const float depth = getParameter(HumanizeDepth);
    return {.keyVelocity = keyVelocity_,
            .humanize = stepOf(HumanizeMode) == Timing ? 0 : depth * std::sqrt(depth),
            .strumFrames = 0.2 * realValue(ChordTime) * stream_->sampleRate()};
}

Performance ChordPlayer::performance() {
    Performance now{{}, chord().root, touch(), speed(), stream_->tempo(), stream_->sampleRate()};
    std::copy(sharedVoicing_.begin(), sharedVoicing_.end(), now.voicing.begin());
    return now;
}

double ChordPlayer::humanizedTiming() {
    return stepOf(HumanizeMode) == Velocity ? 0 : 0.1 * getParameter(HumanizeDepth) * clock().speed();
}

int ChordPlayer::dueFrame(double time) {
    const double grooved = shifted(time);
    // Rounded up: a key on the same beat may come at either of the frames around it.
    return now() - clock().framesOf(position() - grooved - noise_.unit() * humanizedTiming());
}

void ChordPlayer::scheduleStep(int index) {
    if (index < 0) return;
    const int due = dueFrame(played_.playing().steps[index].start);
    post({.kind = QueuedEvent::Own, .time = std::max(due, now()), .id = NextStep, .values = {index}});
}

void ChordPlayer::handleQueuedEvent(QueuedEvent& entry, int) {
    const auto& steps = played_.playing().steps;
    switch (entry.id) {
        case Trigger: triggerAt_.reset(); return triggerChord();
        case NextStep:
            stepWaits_ = triggerAt_ && nextVoicing() != voicing_;
            if (stepWaits_) {  // it belongs to the chord whose keys are coming in
                entry.time = static_cast<int>(*triggerAt_ - framesBefore_);
                entry.ignoresTempo = true;
                return post(entry);
            }
            playStep(steps[entry.values[0]]);
            return scheduleStep(stepOn(steps, &Step::start, entry.values[0]));
        case StrumNote: return playStepNote(strummedCode_, entry.values[0], entry.values[1]);
        default: return endStep(entry.id);
    }
}

void ChordPlayer::playStep(const Step& step) {
    if (step.isMuted()) return;
    endStep(step.code);
    if (StepPicker::strums(step.code)) {  // one hand, one strum
        queue_.execute(MidiOutQueue::CancelId, StrumNote);
        strummedCode_ = step.code;
    }
    const Touch played = touch();
    const int velocity = played.velocityOf(step, noise_);
    for (const auto [note, delay] : picker_.play(step, voicing_, chord().root, played, noise_)) {
        if (delay == 0)
            playStepNote(step.code, note, velocity);
        else
            post({.kind = QueuedEvent::Own,
                  .time = now() + delay,
                  .id = StrumNote,
                  .values = {note, velocity},
                  .ignoresTempo = true});
    }
    post({.kind = QueuedEvent::Own, .time = std::max(dueFrame(step.end), now() + 1), .id = step.code});
}

void ChordPlayer::playStepNote(int code, int pitch, int velocity) {
    if (notes_.size() == notes_.capacity()) return;
    const auto place = std::ranges::find(voicing_, pitch);
    const int voice = place == voicing_.end() ? -1 : static_cast<int>(place - voicing_.begin());
    const int number = pitch + 12 * (stepOf(Transpose) + 1);
    notes_.push_back({code, number, voice, pitch});
    for (Sounding& note : notes_)  // to an instrument they are one
        if (note.number == number) note = {note.code, number, voice, pitch};
    send(MidiEvent::NoteStart, number, velocity);
}

void ChordPlayer::endStep(int code) {
    queue_.execute(MidiOutQueue::CancelId, code);
    if (code == strummedCode_) queue_.execute(MidiOutQueue::CancelId, StrumNote);
    for (auto note = notes_.begin(); (note = std::ranges::find(notes_, code, &Sounding::code)) != notes_.end();)
        endEverywhere(note->number);
}

void ChordPlayer::endEverywhere(int number) {
    send(MidiEvent::NoteOff, number, 0);
    const auto isEnded = [number](const Sounding& note) { return note.number == number; };
    notes_.erase(std::remove_if(notes_.begin(), notes_.end(), isEnded), notes_.end());
}

}  // namespace Zov::N4::chords
