#include "engine/modules/midi/arpeggio/ArpNoteList.h"

#include <algorithm>
#include <bitset>
#include <utility>

namespace Zov::N4 {
namespace {

// By pitch; of equal notes the one that came first.
bool isBelow(const ArpNoteList::Note* note, const ArpNoteList::Note* other) {
    const auto rank = [](const ArpNoteList::Note* ranked) {
        return std::pair(std::int64_t{ranked->start.transposition} + ranked->start.data1, ranked);
    };
    return rank(note) < rank(other);
}

}  // namespace

void ArpNoteList::add(const MidiEvent& start) {
    Note added{start};
    added.start.start = 0;  // however late the key was, the steps are on time
    if (start.status != MidiEvent::Hit) added.start.status = MidiEvent::NoteStart;
    added.start.gain = noteGain(start);

    const auto same = std::ranges::find_if(notes_, [&](const Note& note) {
        return note.start.data1 == start.data1 && note.start.transposition == start.transposition &&
               note.start.finePitch == start.finePitch;
    });
    const bool isNew = same == notes_.end();
    if (!isNew) *same = added;
    dropReleased();
    if (isNew && hasRoomFor(start.data1)) notes_.push_back(added);
}

bool ArpNoteList::hasRoomFor(int key) const {
    std::bitset<256> keys;
    keys.set(key);
    for (const Note& note : notes_) keys.set(note.start.data1);
    return count() < capacity && keys.count() <= mostKeys;
}

void ArpNoteList::remove(int key, bool hold) {
    const auto isOfKey = [key](const Note& note) { return note.start.data1 == key; };
    if (!hold) notes_.erase(std::remove_if(notes_.begin(), notes_.end(), isOfKey), notes_.end());
    for (Note& note : notes_)
        if (isOfKey(note)) note.released = true;
}

void ArpNoteList::dropReleased() {
    const auto isReleased = [](const Note& note) { return note.released; };
    notes_.erase(std::remove_if(notes_.begin(), notes_.end(), isReleased), notes_.end());
}

const ArpNoteList::Note& ArpNoteList::byPitch(int place) const {
    boost::container::static_vector<const Note*, capacity> notes;
    for (const Note& note : notes_) notes.push_back(&note);
    std::ranges::nth_element(notes, notes.begin() + place, isBelow);
    return *notes[place];
}

}  // namespace Zov::N4
