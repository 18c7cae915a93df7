#include "engine/modules/midi/pianoRoll/PianoRollPlayer.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4::pianoRoll {

constexpr int untransposedKey = 60;

void PianoRollPlayer::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    PhrasePart::process(in, out, frames, flags, offset);
    recordedUntil_ = recordedUntil_ + frames * clock().unitsPerSample();
}

std::optional<Loop> PianoRollPlayer::followPattern(int slot) {
    return played_.follow(slot) ? std::optional(played_.playing().loop) : std::nullopt;
}

void PianoRollPlayer::keyDown(MidiEvent& event) {
    const int key = event.data1;
    const bool isTrigger = key < firstNoteKey;
    if (key < firstTriggerKey) return;
    if (isRecording() && !isPressedByEditor()) {
        if (isTrigger)
            erasing_ = true;
        else
            beginRecordedNote(event);
        return;
    }
    if (!isTrigger && noteRange() == NoteRange::PlayNotes) return passOn(event);

    hold(event, key);
    if (isTrigger) phraseTriggered();
    if (!isTrigger && noteRange() == NoteRange::Transpose && !transpose(key - untransposedKey)) return;
    const int slot = isTrigger ? key - firstTriggerKey : currentPattern();
    trigger(slot, keepsPosition(event));
    if (switchedOn(KeyFollow) && slot != stepOf(ViewPhrase)) {
        showPhrase(slot);
        notices_.raise(PatternSelected);
    }
}

void PianoRollPlayer::keyUp(MidiEvent& event) {
    if (!isRecording() || isPressedByEditor()) return PhrasePart::keyUp(event);
    if (event.data1 >= firstTriggerKey && event.data1 < firstNoteKey) erasing_ = false;
    if (event.data1 == recordedKey_) endRecordedNote();
    dropKey(event);
}

// False when the phrase just goes on. Long notes aren't struck again, but bent to their new pitch.
bool PianoRollPlayer::transpose(int semitones) {
    const int change = semitones - transposition_;
    transposition_ = semitones;
    notices_.raise(ViewStale);
    if (!isRunning()) return true;
    if (change == 0) return false;
    if (!isSustained()) return true;
    retuneAll(change);
    relocate(Relocation::AfterEdit);
    return false;
}

bool PianoRollPlayer::isSustained() const {
    const Phrase& phrase = played_.playing();
    return phrase.count() > 0 && phrase.count() < 3 && phrase.notes[0].length > 3;
}

int PianoRollPlayer::numberOf(const Note& note) const {
    return std::clamp(firstNoteKey + pitchInScale(note.pitch, transposition_, stepOf(Scale)), 0, 255);
}

void PianoRollPlayer::locate() {
    const auto& notes = played_.playing().notes;
    if (notes.empty() && !isRecording()) return stop();
    queue_.execute(MidiOutQueue::CancelAllButNoteOffs);

    // A key in the middle of a long note doesn't wait for the next one.
    if (isAfterKey() && isSustained())
        for (int i = 0; i < static_cast<int>(notes.size()); ++i) {
            if (!canBeTakenUp(notes[i].start, notes[i].end())) continue;
            endReplaced(notes, [this](const Note& note) { return numberOf(note); });
            return scheduleNext(i, true);
        }
    scheduleNext(findNext(notes, &Note::start));
}

void PianoRollPlayer::scheduleNext(int index, bool isTakenUp) {
    if (index < 0) return;
    const Phrase& phrase = played_.playing();
    const Note& note = phrase.notes[index];

    const bool isLast = index + 1 == phrase.count();
    const Note& next = phrase.notes[isLast ? 0 : index + 1];
    const double gap = next.start + (isLast ? phrase.loop.length() : 0) - note.end();

    // It may ring into the next pass, but not into that one's first note.
    double end = note.end();
    if (const int first = end > phrase.loop.end ? firstInLoop(phrase.notes, &Note::start) : -1; first >= 0)
        if (phrase.notes[first].start + phrase.loop.length() < end) end = phrase.loop.end;

    postNote({.place = index,
              .guardKey = index,
              .start = note.start,
              .end = end,
              .number = numberOf(note),
              .velocity = note.has(Note::Muted) ? 0 : humanized(note.velocity, getParameter(HumanizeVelo)),
              .pan = (note.pan + 1) / 2,
              .cutoff = note.filter,
              .decay = note.decay,
              .glides = note.has(Note::Glide),
              .overlaps = next.has(Note::Glide) && std::abs(gap) < slack && numberOf(next) != numberOf(note),
              .isTakenUp = isTakenUp});
}

void PianoRollPlayer::handleQueuedEvent(QueuedEvent& entry, int) {
    if (entry.isNoteOff()) {
        if (entry.event.data1 != recordedKey_) endNote(entry.event.data1);
        return;
    }
    const auto& notes = played_.playing().notes;
    const Note& note = notes[entry.id];
    if (recordedKey_ < 0 && !erasing_)
        strike(entry);
    else if (!note.has(Note::BeingRecorded))  // what passes under a key is replaced by it
        recorded_.push({Recorded::Erased, currentPattern(), note});
    lastStruck_ = entry.id;
    scheduleNext(stepOn(notes, &Note::start, entry.id));
}

void PianoRollPlayer::stopped() {
    endRecordedNote();
    erasing_ = false;
}

void PianoRollPlayer::beginRecordedNote(MidiEvent& key) {
    const bool glides = recordedKey_ >= 0 && recordedKey_ != key.data1;
    if (recordedKey_ >= 0) endNote(recordedKey_);  // one voice, also to the ear
    endRecordedNote();

    // A key that comes a little early belongs to its beat too.
    const double line = onGrid(loop().fold(isRunning() ? position() : syncedPosition(true)), grid());
    const auto start = static_cast<float>(line > loop().end - slack ? loop().start : line);
    recordedKey_ = key.data1;
    recordedNote_ = {Recorded::Began, currentPattern(),
                     Note{.start = start,
                          .length = static_cast<float>(grid()),
                          .pitch = std::min(key.data1 - firstNoteKey, highestPitch),
                          .velocity = static_cast<float>(std::min<int>(key.data2, 127)) / 127,
                          .flags = Note::BeingRecorded | (glides ? Note::Glide : 0)}};
    recorded_.push(recordedNote_);
    if (!isRunning()) {
        startAt(start);
        setEditorHold(true);
    }
    const double late = std::remainder(position() - start, loop().length());  // below 0 when it came early
    recordedUntil_ = start + late;
    markStruck(position() - std::min(late, 0.0));  // the key plays it in this pass
    relocate(Relocation::AfterEdit);
    passOn(key);
}

void PianoRollPlayer::endRecordedNote() {
    if (recordedKey_ < 0) return;
    sounding_.remove(static_cast<std::uint8_t>(recordedKey_));
    recordedKey_ = -1;
    recordedNote_.kind = Recorded::Ended;
    recordedNote_.note.length = recordedLength(recordedNote_.note.start);
    recorded_.push(recordedNote_);
}

float PianoRollPlayer::recordedLength(float start) const {
    const double end = std::min<double>(onGrid(recordedUntil_, grid()), loop().end);
    return static_cast<float>(std::max(end - start, grid()));
}

void PianoRollPlayer::forgetRecordingKeys() {
    recordedKey_ = -1;
    erasing_ = false;
}

}  // namespace Zov::N4::pianoRoll
