// Held notes that know the keys that brought them: a chord part above makes several notes of one key, and ends them all
// with that key's one note-off.
#pragma once

#include <bitset>

#include "engine/core/HeldNotes.h"
#include "framework/MidiEvent.h"

namespace Zov::N4 {

// A note that several keys brought stays until the last of them goes up. Notes outside 0..127 aren't kept.
class HeldKeys : public HeldNotes {
public:
    static int noteOf(const MidiEvent& start) { return start.data1 + start.transposition; }

    void press(const MidiEvent& start) { press(start.data1, noteOf(start)); }
    void press(std::uint8_t key, int note);
    // Calls left(note) for each note that is held no more, after it has gone.
    template <typename Visit>
    void release(std::uint8_t key, Visit left) {
        for (int position = count() - 1; position >= 0; --position) {
            const int held = note(position);
            if (keysOf_[held].reset(key).any()) continue;
            remove(held);
            left(held);
        }
    }
    void release(std::uint8_t key) {
        release(key, [](int) {});
    }

    void add(int note) override { press(static_cast<std::uint8_t>(note), note); }  // as its own key

private:
    std::bitset<256> keysOf_[capacity];  // of the notes that are held
};

}  // namespace Zov::N4
