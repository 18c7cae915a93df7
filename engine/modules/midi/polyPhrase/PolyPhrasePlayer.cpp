#include "engine/modules/midi/polyPhrase/PolyPhrasePlayer.h"

#include <algorithm>
#include <cmath>

#include "engine/dsp/songPhase.h"

namespace Zov::N4::polyPhrase {
namespace {

constexpr int untransposedKey = 60;
constexpr double markLead = 0.001;  // units by which a fill's marks come before the notes that they decide on

// Units, in the order of the value lists.
constexpr double editGrids[] = {1.0 / 64, 1.0 / 48, 1.0 / 32, 1.0 / 24, 1.0 / 16, 1.0 / 12, 1.0 / 8,
                                1.0 / 6,  1.0 / 4,  1.0 / 3,  1.0 / 2,  2.0 / 3,  1};
constexpr double noteLengths[] = {1.0 / 12, 1.0 / 8, 1.0 / 6, 1.0 / 4, 1.0 / 3, 1.0 / 2, 1, 2, RepeatSettings::off};

struct Accents {
    double period;
    bool everySecond;
};
constexpr Accents accents[] = {{4, false}, {2, false}, {1, false}, {0.5, false}, {1, true}, {0.5, true}};

}  // namespace

void PolyPhrasePlayer::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    PhrasePart::process(in, out, frames, flags, offset);
    if (isRecording())
        return recorder_.advance(frames * clock().unitsPerSample(), currentPattern(), position(), loop());
    recorder_.endAll();
    erasing_ = false;
}

double PolyPhrasePlayer::grid() const {
    return editGrids[stepOf(Grid)];
}

void PolyPhrasePlayer::dropTransposition() {
    transposition_ = 0;
    requestRelocation();
}

void PolyPhrasePlayer::requestPad(int slot) {
    selectWhileStopped(slot);  // to be edited even where no key would start it
    requestStartAlone(slot);
}

std::optional<Loop> PolyPhrasePlayer::followPattern(int slot) {
    if (!played_.follow(slot)) return {};
    for (int left = sounding_.count(); left > 0; --left) {  // each goes to the back, with the place that it has now
        const std::uint8_t number = sounding_[0].number;
        sounding_.add(number, played_.playing().placeOf(origins_[number].start, origins_[number].pitch));
        notices_.raise(SoundingChanged);
    }
    return played_.playing().loop;
}

RepeatSettings PolyPhrasePlayer::repeatSettings() const {
    if (isRecording()) return {};
    return {noteLengths[stepOf(NoteRepeat)], noteLengths[stepOf(MaxNoteLength)],
            static_cast<RepeatSettings::Mode>(stepOf(NoteRepeatMode)), realValue(NoteRepeatDepth) / 100};
}

void PolyPhrasePlayer::settingsChanged() {
    if (repeatSettings() != repeats_) requestRelocation();
}

void PolyPhrasePlayer::stopped() {
    fill_ = Fill::None;
    recorder_.endAll();
    erasing_ = false;
}

// Keys

void PolyPhrasePlayer::keyDown(MidiEvent& event) {
    const int key = event.data1;
    if (key < firstTriggerKey) return;
    if (isRecording() && !isPressedByEditor()) return recordKey(event);
    if (key >= firstNoteKey && noteRange() == NoteRange::PlayNotes) return passOn(event);
    hold(event, key);
    notices_.raise(KeyPressed);
    if (key < firstNoteKey)
        pressTriggerKey(key - firstTriggerKey, keepsPosition(event));
    else if (noteRange() == NoteRange::Transpose && key - firstNoteKey <= highestKeyPitch)
        pressTransposeKey(key);
    else
        trigger(currentPattern());
}

void PolyPhrasePlayer::keyUp(MidiEvent& event) {
    if (!isRecording() || isPressedByEditor()) return PhrasePart::keyUp(event);
    if (event.data1 >= firstTriggerKey && event.data1 < firstNoteKey) erasing_ = false;
    recorder_.keyUp(event.data1 - firstNoteKey);
    dropKey(event);
}

bool PolyPhrasePlayer::otherEvent(MidiEvent& event) {
    if (!isController(event, MidiController::Sustain)) return PhrasePart::otherEvent(event);
    setEditorHold(event.data2 > 100);
    if (!editorHolds()) stopUnlessHeld();
    if (switchedOn(Active) && !pedalPassedOn_) return true;
    pedalPassedOn_ = event.data2 > 0;  // children that got it while the part was off have to see it go up
    return PhrasePart::otherEvent(event);
}

void PolyPhrasePlayer::recordKey(MidiEvent& event) {
    if (event.data1 < firstNoteKey) {
        erasing_ = true;
        send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
        sounding_.clear();
        return notices_.raise(SoundingChanged);
    }
    if (!isRunning()) {
        startAt(recorder_.startFor(syncedPosition(true), loop()));
        setEditorHold(true);
        relocate(Relocation::AfterKey);
    }
    recorder_.keyDown(currentPattern(), event.data1 - firstNoteKey, event.data2, position(), loop());
    passOn(event);
}

void PolyPhrasePlayer::pressTriggerKey(int slot, bool keepPosition) {
    if (static_cast<FillMode>(stepOf(FirstFillMode + slot)) == FillMode::AutoFill) {
        const auto phrase = played_.newest(slot);
        const std::optional<Step> first = phrase->first(repeatSettings());
        if (!first || fill_ == Fill::Playing) return;
        return isRunning() ? scheduleFill(slot, first->start, phrase->loop)
                           : startWithFill(slot, first->start, phrase->loop);
    }
    returnSlot_ = slot;
    if (fill_ != Fill::None) return;
    notices_.raise(PhraseTriggered);
    trigger(slot, keepPosition);
}

// A long chord isn't struck again, but bent to its new pitch.
void PolyPhrasePlayer::pressTransposeKey(int key) {
    const int change = key - untransposedKey - transposition_;
    transposition_ = key - untransposedKey;
    transposeKey_ = key - firstNoteKey;
    if (isRunning() && change == 0) return;
    if (isRunning() && isLongChord()) {
        retuneAll(change);
        if (sounding_.count() > 0) return relocate(Relocation::AfterEdit);
    }
    trigger(currentPattern());
}

// Fills

void PolyPhrasePlayer::startWithFill(int slot, double first, const Loop& loop) {
    const bool isSongAtFirst = std::abs(songTime(*stream_) * clock().speed() - first) < 0.001;
    fill_ = Fill::Playing;
    fillBegin_ = static_cast<float>(first);
    notices_.raise(StartedWithFill | PhraseTriggered);
    postMark(FillEnds, (isSongAtFirst ? loop.end - first : loop.length()) - markLead);
    trigger(slot);
}

// It comes in where its first note falls, and plays to the end of its loop.
void PolyPhrasePlayer::scheduleFill(int slot, double first, const Loop& loop) {
    for (const FillMark mark : {FillStarts, FillEnds}) queue_.execute(MidiOutQueue::CancelMidi, mark);
    const double wait = foldInto(first - position() + slack, loop.length()) - slack;
    fill_ = Fill::Scheduled;
    fillSlot_ = slot;
    fillBegin_ = static_cast<float>(first);
    fillDue_ = position() + wait;
    postMark(FillStarts, wait - markLead);
    postMark(FillEnds, wait + loop.end - first - markLead);
}

// As MIDI without a status, which outlasts relocations.
void PolyPhrasePlayer::postMark(FillMark mark, double units) {
    post({.kind = QueuedEvent::Midi, .time = now() + std::max(clock().framesOf(units), 0), .id = mark});
}

void PolyPhrasePlayer::reachMark(int mark) {
    fill_ = mark == FillStarts ? Fill::Playing : Fill::None;
    if (mark == FillStarts) {
        // The two loops needn't be of one length, and the song may have jumped on the way here.
        const double sinceDue = std::remainder(position() - fillDue_, loop().length());
        queue_.execute(MidiOutQueue::StopMidi);
        select(fillSlot_);
        jumpTo(fillBegin_ + sinceDue);
    } else {
        select(returnSlot_);
        // A fill that isn't of whole bars ends beside the song's.
        const double synced = stream_->playing() ? syncedPosition(false) : position();
        if (std::abs(std::remainder(synced - position(), clock().barLength())) > PhraseClock::catchUp) jumpTo(synced);
    }
    notices_.raise(PhraseTriggered);
    relocate(Relocation::AfterKey);
}

// Notes

bool PolyPhrasePlayer::isLongChord() const {
    const auto& notes = played_.playing().notes;
    const bool isUncut = std::min(repeats_.interval, repeats_.longest) == RepeatSettings::off;
    return isUncut && !notes.empty() && notes.size() < 3 && notes[0].length > 3;
}

int PolyPhrasePlayer::numberOf(const Note& note) const {
    return std::clamp(noteOfPitch0 + playedPitch(note.pitch), 0, 255);
}

void PolyPhrasePlayer::locate() {
    const PlayedPhrase& phrase = played_.playing();
    if (phrase.notes.empty() && !isRecording()) return stop();
    queue_.execute(MidiOutQueue::CancelNonMidi);
    repeats_ = repeatSettings();
    first_ = phrase.first(repeats_);

    const auto planIn = [&](int pass) {
        constexpr double beyondAnyGroove = 2;
        const auto step = phrase.earliest(position() - pass * loop().length() - beyondAnyGroove, repeats_,
                                          [&](double start, int) { return isToCome(start, pass); });
        if (!step) return false;
        turnPasses(pass);
        plan(*step);
        return true;
    };
    const auto takeUp = [&] {
        if (!isAfterKey() || !isLongChord()) return false;
        for (auto step = first_; step; step = phrase.after(*step, repeats_)) {
            if (!canBeTakenUp(step->start, step->end)) continue;
            endReplaced(phrase.notes, [this](const Note& note) { return numberOf(note); });
            plan(*step, true);
            return true;
        }
        return false;
    };
    // The groove may hold a note of the last pass back into this one, or have brought the next one's forward.
    if (planIn(-1) || takeUp() || planIn(0) || !first_) return;
    if (!planIn(1)) planIn(2);
}

void PolyPhrasePlayer::plan(const Step& step, bool isTakenUp) {
    const PlayedPhrase& phrase = played_.playing();
    const auto& note = phrase.notes[step.index];
    planned_ = step;
    following_ = phrase.after(step, repeats_);

    bool overlaps = false;
    if (const auto& next = following_ ? following_ : first_; next && phrase.notes[next->index].has(Note::Slide)) {
        const double gap = next->start + (following_ ? 0 : phrase.loop.length()) - step.end;
        overlaps = std::abs(gap) < slack && numberOf(phrase.notes[next->index]) != numberOf(note);
    }
    // It may ring into the next pass, but not into that one's first note.
    const bool isCut = first_ && step.end > first_->start + phrase.loop.length();

    const float velocity = step.velocity(note.velocity, repeats_);
    postNote({.place = note.place,
              .guardKey = static_cast<int>(step.start * 4096) * (highestPitch + 1) + note.pitch,  // edits don't move it
              .start = step.start,
              .end = isCut ? phrase.loop.end : step.end,
              .number = numberOf(note),
              .velocity = note.has(Note::Muted) ? 0 : humanized(velocity, getParameter(HumanizeVelo)),
              .pan = note.pan,
              .cutoff = note.cutoff,
              .decay = note.decay,
              .glides = note.has(Note::Slide),
              .overlaps = overlaps,
              .isTakenUp = isTakenUp});
}

void PolyPhrasePlayer::handleQueuedEvent(QueuedEvent& entry, int) {
    if (entry.kind == QueuedEvent::NoteStart) return playPlanned(entry);
    if (!entry.isNoteOff()) return reachMark(entry.id);
    const std::uint8_t number = entry.event.data1;
    if (recorder_.isHeld(number - firstNoteKey))
        sounding_.remove(number);  // the key will end it
    else
        endNote(number);
}

void PolyPhrasePlayer::playPlanned(QueuedEvent& entry) {
    const Note& note = played_.playing().notes[planned_.index];
    const bool isLive = recorder_.isHeld(note);  // its key is still down, and plays it
    if (!isLive && erasing_) {
        recorder_.erase(currentPattern(), note);
    } else if (!isLive && entry.event.data2 > 0) {
        entry.event.data2 = static_cast<std::uint8_t>(shapedVelocity(entry.event.data2, planned_.start));
        origins_[entry.event.data1] = {note.start, note.pitch};
        strike(entry);
    }
    lastPlace_ = entry.id;

    // A chord counts as struck with its last note: the groove "Random" spreads it, and an edit may come between.
    if (!following_ || following_->start > planned_.start) markStruck(planned_.start);
    const bool isTakenUp = entry.event.start < -PhraseClock::catchUp;  // then so is the rest of its chord
    if (following_ && !(isTakenUp && following_->end <= position())) return plan(Step(*following_), isTakenUp);
    turnPasses(1);
    if (first_) plan(*first_);
}

int PolyPhrasePlayer::shapedVelocity(int velocity, double start) {
    const double dynamics = getParameter(Dynamics), spread = 2 * dynamics + (dynamics > 0.5 ? 1 : 0);
    double level = std::clamp((velocity / 127.0 - 0.5) * spread + 0.5, 1 / 126.0, 1.0);
    level = std::clamp(level + 2 * getParameter(VeloOffset) - 1, 1 / 126.0, 1.0);
    if (const double amount = getParameter(Accentuate); amount > 0) {
        const auto [period, everySecond] = accents[stepOf(AccentuateMode)];
        const int line = static_cast<int>(start / period + 0.5);
        const bool isAccent = std::abs(start - line * period) < 0.01 && !(everySecond && line % 2 == 0);
        const double factor = 1 + 0.9 * amount;
        level = std::clamp(isAccent ? level * factor : level / factor, 1 / 127.0, 1.0);
    }
    return static_cast<int>(127 * level + 0.01);
}

}  // namespace Zov::N4::polyPhrase
