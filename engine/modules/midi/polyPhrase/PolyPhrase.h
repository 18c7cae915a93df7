// One phrase of the polyphonic sequencer: notes at free times, chords and overlaps among them.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/patterns/Image.h"
#include "engine/patterns/PhraseClock.h"

namespace Zov::N4::polyPhrase {

inline constexpr float longestPhrase = 16;  // units
inline constexpr double slack = 1e-4;       // units: triplets don't add up exactly
inline constexpr int noteOfPitch0 = 48;
inline constexpr int highestKeyPitch = 79;  // MIDI note 127
inline constexpr int highestPitch = 127;    // an editor may draw that high

// As it stands in an image.
struct PolyPhraseNote {
    enum Flag : std::int32_t {
        Muted = 1,
        Slide = 2,
        Edited = 0x80,  // during a drag: the next tidying gives it way
    };

    float start = 0, length = 0.25f;  // units
    std::int32_t pitch = 0;
    float velocity = 1, pan = 0.5f, cutoff = 1, decay = 1;  // 0..1
    std::int32_t flags = 0;

    double end() const { return static_cast<double>(start) + length; }
    bool has(Flag flag) const { return flags & flag; }
};
static_assert(sizeof(PolyPhraseNote) == 32);
using Note = PolyPhraseNote;

struct PolyPhrase {
    static constexpr int capacity = 1024;

    Loop loop{0, 8};
    std::vector<Note> notes = {};  // in order of their starts, except during a drag

    // Nothing for an image whose count can't be. Fields are brought into their ranges, a loop that can't be becomes
    // 0..4, and controller events, whose pitch lies above 127, are left out.
    static std::optional<PolyPhrase> read(ImageView image);
    Image image() const;

    int count() const { return static_cast<int>(notes.size()); }
    bool has(int index) const { return index >= 0 && index < count(); }
    int find(float start, int pitch) const;  // -1 when there is no such note

    void sort();
    // Sorts, cuts the phrase at 16 units, and removes each note that starts within another one of its pitch. An edited
    // note stays and cuts the other one short instead. Answers the new index of `edited`, -1 when it has gone.
    int tidy(int edited = -1);
};

int ontoKeys(std::int64_t pitch);  // into 0..79, by octaves

}  // namespace Zov::N4::polyPhrase
