#include "engine/modules/midi/pianoRoll/PhraseEditor.h"

#include <algorithm>

#include "engine/patterns/phraseLists.h"

namespace Zov::N4::pianoRoll {
namespace {

constexpr float shownUnits = 8;

// 0..1; the glide is on or next to nothing.
float laneValue(const Note& note, Lane lane) {
    switch (lane) {
        case Lane::Velocity: return note.velocity;
        case Lane::Filter: return note.filter;
        case Lane::Decay: return note.decay;
        case Lane::Pan: return (note.pan + 1) / 2;
        case Lane::Glide: return note.has(Note::Glide) ? 1 : 0.02f;
    }
    return 0;
}

void setLaneValue(Note& note, Lane lane, float value) {
    value = std::clamp(value, 0.0f, 1.0f);
    switch (lane) {
        case Lane::Velocity: note.velocity = std::max(value, 0.008f); break;  // MIDI velocity 1
        case Lane::Filter: note.filter = value; break;
        case Lane::Decay: note.decay = value; break;
        case Lane::Pan: note.pan = 2 * value - 1; break;
        case Lane::Glide: note.set(Note::Glide, value > 0.5f); break;
    }
}

template <typename Matches>
void removeNotes(Phrase& phrase, Matches matches) {
    phrase.notes.erase(std::remove_if(phrase.notes.begin(), phrase.notes.end(), matches), phrase.notes.end());
}

template <typename NewPitch>
void changePitches(Phrase& phrase, int lowest, NewPitch newPitch) {
    for (Note& note : phrase.notes) note.pitch = std::clamp(newPitch(note.pitch), lowest, highestPitch);
}

}  // namespace

void PhraseEditor::select(int index) {
    selected_ = index;
    selectionChanged_();
}

void PhraseEditor::beginDrag(int slot) {
    phrases.newGesture();
    phrases.endSeries();
    phrases.beginDrag(slot);
    dragging_ = true;
}

void PhraseEditor::dragStep() {
    if (!dragging_) phrases.newGesture();
    dragging_ = true;
}

template <typename Change>
void PhraseEditor::editFromOrigin(int slot, int note, Change change) {
    const auto& drag = phrases.drag();
    if (drag) slot = drag->slot;
    const Phrase from = drag && !dragCancelled_ ? drag->origin : phrases[slot];
    if (from.has(note)) phrases.edit(slot, [&](Phrase& phrase) { change(phrase = from); });
}

template <typename Change>
void PhraseEditor::editNote(int slot, int note, Change change) {
    if (!phrases[slot].has(note)) return;
    phrases.newGesture();
    select(note);
    phrases.edit(slot, [&](Phrase& phrase) { change(phrase.notes[note]); });
}

void PhraseEditor::execute(const EditCommand& command, const EditSettings& settings, float defaultVelocity) {
    const int slot = settings.slot, a = command.a, b = command.b, c = command.c;
    const double grid = settings.grid;
    const auto timeOf = [grid](int step) { return static_cast<float>(step * grid); };
    lastInserted_ = -1;
    switch (command.code) {
        case EditCommand::Insert:
            phrases.newGesture();
            return phrases.edit(slot, [&](Phrase& phrase) {
                lastInserted_ = phrase.insert({timeOf(a), timeOf(1), b, defaultVelocity}, grid);
            });
        case EditCommand::Duplicate:
            phrases.newGesture();
            return editFromOrigin(slot, c, [&](Phrase& phrase) {
                Note copy = phrase.notes[c];
                copy.start = timeOf(a);
                copy.pitch = b;
                selected_ = lastInserted_ = phrase.insert(copy, grid);
            });
        case EditCommand::Delete:
            if (!phrases[slot].has(a)) return;
            phrases.newGesture();
            select(-1);
            return phrases.edit(slot, [&](Phrase& phrase) { phrase.notes.erase(phrase.notes.begin() + a); });
        case EditCommand::Resize:
            dragStep();
            editFromOrigin(slot, a, [&](Phrase& phrase) {
                const float length = std::min(timeOf(b), longestPhrase) - phrase.notes[a].start;
                if (length >= grid - slack) phrase.notes[a].length = length;
                selected_ = phrase.resolveOverlaps(a, grid);
            });
            return selectionChanged_();
        case EditCommand::Move:
            dragStep();
            editFromOrigin(slot, a, [&](Phrase& phrase) {
                Note moved = phrase.notes[a];
                moved.start = std::clamp(timeOf(b), 0.0f, static_cast<float>(longestPhrase - grid));
                moved.pitch = c;
                phrase.notes.erase(phrase.notes.begin() + a);
                selected_ = lastInserted_ = phrase.insert(moved, grid);
            });
            return selectionChanged_();
        case EditCommand::Mute: return editNote(slot, a, [](Note& note) { note.flags ^= Note::Muted; });
        case EditCommand::SetLane:
            return editNote(slot, a, [&](Note& note) {
                setLaneValue(note, settings.lane, static_cast<float>(std::clamp(b, 8, 100)) / 100);
            });
        case EditCommand::DragLane: return dragLane(command, settings, defaultVelocity);
        case EditCommand::EndDrag:
            phrases.newGesture();
            phrases.endDrag();
            dragging_ = dragCancelled_ = false;
            return;
        case EditCommand::BeginDrag: beginDrag(slot); return select(phrases[slot].has(a) ? a : -1);
        case EditCommand::BeginDragSilently: return beginDrag(slot);
        case EditCommand::ToggleGlide: return editNote(slot, selected_, [](Note& note) { note.flags ^= Note::Glide; });
        case EditCommand::Operate:
            phrases.newGesture();
            if (a < 0 || a > EditCommand::InvertLane) return;
            return phrases.edit(slot, [&](Phrase& phrase) { operate(a, settings, phrase); });
        case EditCommand::Copy: clipboard_ = phrases[slot]; return;
        case EditCommand::Clear: return phrases.replace(slot, {.loop = {0, 4}, .notes = {}});
        case EditCommand::Paste:
            if (!clipboard_.notes.empty()) phrases.replace(slot, clipboard_);
            return;
        case EditCommand::Generate:
            phrases.newGesture();
            return phrases.randomize(
                slot, [&](Phrase& phrase) { randomizePhrase(phrase, settings.randomize, grid, noise_); });
        case EditCommand::UndoGenerate: return phrases.stepRandomize(slot, false);
        case EditCommand::RedoGenerate: return phrases.stepRandomize(slot, true);
        case EditCommand::ResumeDrag: dragCancelled_ = false; return;
        case EditCommand::CancelDrag: dragCancelled_ = true; return phrases.cancelDrag();
        default: return;
    }
}

void PhraseEditor::dragLane(const EditCommand& command, const EditSettings& settings, float defaultVelocity) {
    const int slot = phrases.drag() ? phrases.drag()->slot : settings.slot, index = command.a, value = command.b;
    const bool all = command.c & EditCommand::AllNotes, fine = command.c & EditCommand::Fine;
    const bool reset = command.c & EditCommand::Reset;
    const Lane lane = settings.lane;
    if (!phrases[slot].has(index) && !(all && (fine || reset))) return;
    dragStep();
    if (!all) select(index);

    float offset = value > lastLaneValue_ ? 0.01f : -0.01f;
    if (!fine && !reset) offset = static_cast<float>(value) / 100 - laneValue(phrases[slot].notes[index], lane);
    if (lane == Lane::Pan && fine) offset /= 2;  // in -1..1
    lastLaneValue_ = value;
    const auto dragged = [&](const Note& note) {
        if (reset) return laneValue({.velocity = defaultVelocity}, lane);
        return lane == Lane::Glide ? static_cast<float>(value) / 100 : laneValue(note, lane) + offset;
    };
    phrases.edit(slot, [&](Phrase& phrase) {
        for (int i = 0; i < phrase.count(); ++i)
            if (all || i == index) setLaneValue(phrase.notes[i], lane, dragged(phrase.notes[i]));
    });
}

void PhraseEditor::operate(int operation, const EditSettings& settings, Phrase& phrase) {
    const auto isShown = [&](const Note& note) { return (note.start >= shownUnits) == (settings.firstShown > 0); };
    // A bass line from a file lies below the pitches that a key can enter, and keeps its intervals there.
    const int bottom = std::min(phrase.lowest(), phrases.loaded(settings.slot).lowest()) < 0 ? lowestPitch : 0;
    switch (operation) {
        case EditCommand::Revert: phrase = phrases.loaded(settings.slot); break;
        case EditCommand::OctaveUp: changePitches(phrase, bottom, [](int pitch) { return pitch + 12; }); break;
        case EditCommand::OctaveDown: changePitches(phrase, bottom, [](int pitch) { return pitch - 12; }); break;
        case EditCommand::ApplyTransposition:
            changePitches(phrase, bottom,
                          [&](int pitch) { return pitchInScale(pitch, settings.transposition, settings.scale); });
            break;
        case EditCommand::SnapToMinor:
        case EditCommand::SnapToMajor: {
            const int root = phrase.lowest(), third = operation == EditCommand::SnapToMinor ? 3 : 4;
            changePitches(phrase, lowestPitch, [=](int pitch) { return pitch + shiftToTriad(pitch, root, third); });
            break;
        }
        case EditCommand::CopyBars:
            clipboard_ = phrase;
            removeNotes(clipboard_, std::not_fn(isShown));
            for (Note& note : clipboard_.notes) note.start -= settings.firstShown;
            break;
        case EditCommand::PasteBars:
            removeNotes(phrase, isShown);
            for (Note note : clipboard_.notes) {
                note.start += settings.firstShown;
                phrase.insert(note, settings.grid);
            }
            break;
        case EditCommand::SetAllLengths:
            for (int i = 0; i < phrase.count(); ++i) {
                phrase.notes[i].length = static_cast<float>(settings.grid);
                i = phrase.resolveOverlaps(i, settings.grid);
            }
            break;
        case EditCommand::InvertLane:
            for (Note& note : phrase.notes) {
                const float least = settings.lane == Lane::Velocity ? 0.08f : 0;
                setLaneValue(note, settings.lane, std::max(1 - laneValue(note, settings.lane), least));
            }
            break;
    }
}

void PhraseEditor::enter(const Recorded& recorded, double grid) {
    const Note& note = recorded.note;
    if (recorded.kind != Recorded::Erased) heldNote_ = recorded;
    if (recorded.kind == Recorded::Ended) heldNote_.reset();
    phrases.edit(recorded.slot, [&](Phrase& phrase) {
        if (recorded.kind == Recorded::Began) {
            lastInserted_ = phrase.insert(note, grid);
            return;
        }
        const auto found = std::find_if(phrase.notes.begin(), phrase.notes.end(), [&](const Note& other) {
            return other.start == note.start && other.pitch == note.pitch;
        });
        if (found == phrase.notes.end()) return;
        if (recorded.kind == Recorded::Erased) {
            phrase.notes.erase(found);
            return;
        }
        found->length = note.length;
        if (recorded.kind == Recorded::Grew) return;
        found->set(Note::BeingRecorded, false);
        phrase.resolveOverlaps(static_cast<int>(found - phrase.notes.begin()), grid);
    });
}

void PhraseEditor::switchRecording(double grid) {
    if (heldNote_) enter({Recorded::Ended, heldNote_->slot, heldNote_->note}, grid);
    phrases.newGesture();
    select(-1);
}

const MonoPianoRollView& PhraseEditor::view(const EditSettings& settings) {
    if (!view_) view_ = std::make_unique<MonoPianoRollView>();
    const Phrase& phrase = phrases[settings.slot];
    MonoPianoRollView& view = *view_;
    view.count = phrase.count();
    view.loopEnd = phrase.loop.end;
    view.loopStart = phrase.loop.start;
    view.firstShown = settings.firstShown;
    view.slot = settings.slot;
    view.selected = selected_;
    for (int i = 0; i < phrase.count(); ++i) {
        const Note& note = phrase.notes[i];
        view.starts[i] = note.start;
        view.lengths[i] = note.length;
        view.pitches[i] = note.pitch;
        view.playedPitches[i] = pitchInScale(note.pitch, settings.transposition, settings.scale);
        // A value that was set as 53 reads as 53.
        view.laneValues[i] = static_cast<std::int32_t>(100 * laneValue(note, settings.lane) + 0.001f);
        view.flags[i] = note.flags;
    }
    return view;
}

}  // namespace Zov::N4::pianoRoll
