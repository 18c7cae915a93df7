// The notes held on a monophonic instrument, and which of them sounds.
#pragma once

#include <array>

#include "framework/MidiEvent.h"

namespace Zov::N4 {

class NoteStack {
public:
    enum Mode : int { Last, First, Lowest, Highest };

    int mode = Last;

    // Whether the new note is the one that sounds now. A note is held once; the oldest of 16 makes room.
    bool push(const MidiEvent& event);
    const MidiEvent* remove(int note);  // what sounds afterwards; null when nothing is held
    const MidiEvent* current() const;
    int count() const { return count_; }
    void clear() { count_ = 0; }

private:
    void drop(int note);
    std::array<MidiEvent, 16> notes_;
    int count_ = 0;
};

}  // namespace Zov::N4
