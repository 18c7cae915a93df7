#include "engine/modules/midi/arpeggio/ArpNoteList.h"

#include <algorithm>

namespace Zov::N4 {

void ArpNoteList::add(const MidiEvent& start) {
    Note added{start};
    added.start.start = 0;  // however late the key was, the steps are on time
    if (start.status != MidiEvent::Hit) added.start.status = MidiEvent::NoteStart;
    added.start.gain = noteGain(start);

    const auto same = std::ranges::find(notes_, start.data1, [](const Note& note) { return note.start.data1; });
    const bool isNew = same == notes_.end();
    if (!isNew) *same = added;
    dropReleased();
    if (isNew && count() < capacity) notes_.push_back(added);
}

void ArpNoteList::remove(int key, bool hold) {
    const auto found = std::ranges::find(notes_, key, [](const Note& note) { return note.start.data1; });
    if (found == notes_.end()) return;
    if (hold)
        found->released = true;
    else
        notes_.erase(found);
}

void ArpNoteList::dropReleased() {
    const auto isReleased = [](const Note& note) { return note.released; };
    notes_.erase(std::remove_if(notes_.begin(), notes_.end(), isReleased), notes_.end());
}

const ArpNoteList::Note& ArpNoteList::byPitch(int place) const {
    return *std::ranges::find(notes_, place, [this](const Note& note) {
        return std::ranges::count_if(notes_, [&](const Note& other) { return other.start.data1 < note.start.data1; });
    });
}

}  // namespace Zov::N4
