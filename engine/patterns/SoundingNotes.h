// The notes that a part has started and not yet ended, each with the place in its pattern that it came from.
#pragma once

#include <algorithm>
#include <array>

#include "framework/realtime.h"

namespace Zov::N4 {

// The audio thread changes it; the editing side may read a state that is half a change old.
class SoundingNotes {
public:
    struct Note {
        std::uint8_t number = 0;
        std::int16_t place = 0;
    };

    void add(std::uint8_t number, int place) {
        remove(number);
        notes_[count_] = pack({number, static_cast<std::int16_t>(place)});
        count_ = count_ + 1;
    }
    void remove(std::uint8_t number) {
        const auto isIt = [number](std::int32_t note) { return unpack(note).number == number; };
        count_ = static_cast<int>(std::remove_if(notes_.begin(), notes_.begin() + count_, isIt) - notes_.begin());
    }
    void clear() { count_ = 0; }

    int count() const { return count_; }
    Note operator[](int index) const { return unpack(notes_[index]); }  // the oldest first

private:
    static std::int32_t pack(Note note) { return note.place * 256 + note.number; }
    static Note unpack(std::int32_t note) {
        return {static_cast<std::uint8_t>(note), static_cast<std::int16_t>(note >> 8)};
    }

    std::array<Relaxed<std::int32_t>, 256> notes_;
    Relaxed<int> count_ = 0;
};

}  // namespace Zov::N4
