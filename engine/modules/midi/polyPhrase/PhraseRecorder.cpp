#include "engine/modules/midi/polyPhrase/PhraseRecorder.h"

#include <algorithm>
#include <cmath>

#include "engine/patterns/groove.h"

namespace Zov::N4::polyPhrase {

float PhraseRecorder::startFor(double position, const Loop& loop) const {
    const double start = onGrid(loop.fold(position), quantum_);
    return start > loop.end - quantum_ + slack ? loop.start : std::max(static_cast<float>(start), loop.start);
}

void PhraseRecorder::keyDown(int slot, int pitch, int velocity, double position, const Loop& loop) {
    if (!isKeyPitch(pitch)) return;
    keyUp(pitch);
    const float start = startFor(position, loop);
    const Entry entry{Entry::Began,
                      static_cast<std::uint8_t>(slot),
                      static_cast<std::uint8_t>(pitch),
                      static_cast<std::uint8_t>(std::min(velocity, 127)),
                      start,
                      static_cast<float>(start + quantum_)};
    held_[pitch] = {entry, start + std::remainder(position - start, loop.length())};
    ++heldCount_;
    grown_[pitch] = {entry.start, entry.end};
    entries_.push(entry);
}

void PhraseRecorder::keyUp(int pitch) {
    if (!isHeld(pitch)) return;
    held_[pitch]->entry.kind = Entry::Ended;
    entries_.push(held_[pitch]->entry);
    held_[pitch].reset();
    --heldCount_;
}

void PhraseRecorder::advance(double units, int slot, double position, const Loop& loop) {
    for (int pitch = 0; pitch < keyCount && heldCount_ > 0; ++pitch) {
        if (!held_[pitch]) continue;
        auto& [entry, reached] = *held_[pitch];
        reached += units;
        const bool jumped = slot != entry.slot || std::abs(std::remainder(position - reached, loop.length())) > 0.01;
        if (!jumped) {
            entry.end = std::max(entry.end, std::min(static_cast<float>(onGrid(reached, quantum_)), loop.end));
            grown_[pitch] = {entry.start, entry.end};
        }
        if (jumped || reached >= loop.end) keyUp(pitch);
    }
}

void PhraseRecorder::endAll() {
    for (int pitch = 0; pitch < keyCount && heldCount_ > 0; ++pitch) keyUp(pitch);
}

void PhraseRecorder::erase(int slot, const Note& note) {
    entries_.push(
        {Entry::Erased, static_cast<std::uint8_t>(slot), static_cast<std::uint8_t>(note.pitch), 0, note.start, 0});
}

void PhraseRecorder::enterInto(PatternEdits<PolyPhrase>& phrases) {
    Entry entry;
    for (int left = ringSize; left > 0 && entries_.pop(entry); --left) {  // an offline render may fill it faster
        if (entry.kind != Entry::Erased)
            std::erase_if(open_, [&](const Entry& open) { return open.pitch == entry.pitch; });
        if (entry.kind == Entry::Began) open_.push_back(entry);
        enter(entry, phrases);
    }
    for (std::size_t i = 0; i < open_.size(); ++i) {  // by index: an editor that hears of an edit may come here again
        const Span grown = grown_[open_[i].pitch];
        if (grown.start != open_[i].start || grown.end <= open_[i].end) continue;
        open_[i].end = grown.end;
        Entry soFar = open_[i];
        soFar.kind = Entry::Ended;
        enter(soFar, phrases);
    }
}

void PhraseRecorder::enter(const Entry& entry, PatternEdits<PolyPhrase>& phrases) {
    const PolyPhrase& before = phrases[entry.slot];
    const int index = entry.kind == Entry::Began ? before.count() : before.find(entry.start, entry.pitch);
    if (index < 0 || index == PolyPhrase::capacity) return;
    phrases.edit(entry.slot, [&](PolyPhrase& phrase) {
        if (entry.kind == Entry::Erased) {
            phrase.notes.erase(phrase.notes.begin() + index);
            return;
        }
        if (entry.kind == Entry::Began)
            phrase.notes.push_back({.start = entry.start, .pitch = entry.pitch, .velocity = entry.velocity / 127.0f});
        phrase.notes[index].length = entry.end - entry.start;
        phrase.tidy(index);
    });
}

}  // namespace Zov::N4::polyPhrase
