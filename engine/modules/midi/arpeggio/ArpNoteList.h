// The keys that an arpeggiator plays, with those that are up already but held by a pedal or a latch.
#pragma once

#include <boost/container/static_vector.hpp>

#include "framework/MidiEvent.h"

namespace Zov::N4 {

class ArpNoteList {
public:
    static constexpr int mostKeys = 16;            // further ones are ignored
    static constexpr int capacity = 6 * mostKeys;  // a chord part above makes up to six notes of a key

    struct Note {
        MidiEvent start;  // a NoteStart or a Hit
        bool released = false;
    };

    void add(const MidiEvent& start);  // in place of the released ones
    void remove(int key, bool hold);   // with `hold` it stays, as released
    void dropReleased();
    void clear() { notes_.clear(); }

    int count() const { return static_cast<int>(notes_.size()); }
    const Note& byArrival(int place) const { return notes_[place]; }
    const Note& byPitch(int place) const;

private:
    bool hasRoomFor(int key) const;

    boost::container::static_vector<Note, capacity> notes_;
};

}  // namespace Zov::N4
