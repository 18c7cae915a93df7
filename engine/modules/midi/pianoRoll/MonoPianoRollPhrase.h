// One phrase of the piano roll: a single voice, in order of time.
#pragma once

#include <boost/container/static_vector.hpp>
#include <cstdint>
#include <optional>

#include "engine/patterns/Image.h"
#include "engine/patterns/PhraseClock.h"

namespace Zov::N4::pianoRoll {

inline constexpr double editGrids[] = {0.125, 1.0 / 6, 0.25, 1.0 / 3};
inline constexpr double slack = 0.001;  // units: triplets don't add up exactly
inline constexpr float longestPhrase = 16;
inline constexpr int lowestPitch = -48, highestPitch = 127;

// As it stands in an image.
struct MonoPianoRollNote {
    enum Flag : std::int32_t { Muted = 1, Glide = 2, BeingRecorded = 4 };

    float start = 0, length = 0.25f;  // units
    std::int32_t pitch = 0;           // MIDI note - 48
    float velocity = 1;
    float reserved = 0;
    float pan = 0;  // -1..1
    float filter = 1, decay = 1;
    std::int32_t flags = 0;

    double end() const { return static_cast<double>(start) + length; }
    bool has(Flag flag) const { return flags & flag; }
    void set(Flag flag, bool on) { flags = on ? flags | flag : flags & ~flag; }
};
static_assert(sizeof(MonoPianoRollNote) == 36);

struct MonoPianoRollPhrase {
    using Note = MonoPianoRollNote;
    static constexpr int capacity = 64;

    Loop loop{0, 8};
    boost::container::static_vector<Note, capacity> notes;

    // Nothing for an image whose count, length, loop or numbers can't be; values are brought into their ranges.
    static std::optional<MonoPianoRollPhrase> read(ImageView image);
    Image image() const;

    int count() const { return static_cast<int>(notes.size()); }
    bool has(int index) const { return index >= 0 && index < count(); }
    int lowest() const;  // pitch; 127 without notes

    // The overlap rule: other notes that begin within the note go, and one that runs into it is cut, or goes when less
    // than a grid would be left. Both answer the note's index.
    int resolveOverlaps(int index, double grid);
    int insert(Note note, double grid);  // -1, with nothing changed, when there is no room or it starts outside 0..16
};

// One to four bars of four units from 0 on; half a unit over a bar line doesn't count.
Loop loopAround(double length);

using Note = MonoPianoRollNote;
using Phrase = MonoPianoRollPhrase;

}  // namespace Zov::N4::pianoRoll
