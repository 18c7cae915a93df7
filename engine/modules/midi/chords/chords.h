// The chords that the chord parts know: what they are made of, how they are named and told from held keys.
#pragma once

#include <string>

#include "engine/core/HeldNotes.h"
#include "engine/patterns/sequencerKeys.h"

namespace Zov::N4::chords {

// Semitones above the root; 0 where it has none.
struct ChordType {
    const char* suffix;
    int third, fifth;  // or what stands for them
    int seventh = 0;   // or the sixth
    int ninth = 0;     // within the octave

    unsigned tones() const { return 1u | 1u << third | 1u << fifth | 1u << seventh | 1u << ninth; }  // a bit each
};

// Notes carry these numbers to the instruments.
// clang-format off
inline constexpr ChordType chordTypes[] = {
    {"", 4, 7},              {"min", 3, 7},             {"7", 4, 7, 10},       {"min7", 3, 7, 10},
    {"6", 4, 7, 9},          {"min6", 3, 7, 9},         {"maj7", 4, 7, 11},    {"min(maj7)", 3, 7, 11},
    {"aug", 4, 8},           {"aug7", 4, 8, 10},        {"(b5)", 4, 6},        {"min7b5", 3, 6, 10},
    {"maj7b5", 4, 6, 11},    {"dim", 3, 6},             {"dim7", 3, 6, 9},     {"sus4", 5, 7},
    {"7sus4", 5, 7, 10},     {"sus2", 2, 7},            {"9", 4, 7, 10, 2},    {"min9", 3, 7, 10, 2},
    {"(add9)", 4, 7, 0, 2},  {"min(add9)", 3, 7, 0, 2}, {"6/9", 4, 7, 9, 2},   {"min6/9", 3, 7, 9, 2},
    {"maj9", 4, 7, 11, 2},   {"7(b9)", 4, 7, 10, 1},
};
// clang-format on
inline constexpr int chordTypeCount = std::size(chordTypes);

struct alignas(8) Chord {      // threads share it as one word
    int root = -1, type = -1;  // 0 is C; -1 before the first chord

    explicit operator bool() const { return type >= 0; }
    bool operator==(const Chord&) const = default;
    std::string name(std::size_t suffixWidth = 0) const;  // the suffix is filled up with blanks
};

// Of the keys from `firstKey` on; no chord without such keys. Any keys make some chord. Two that are at most `nearKeys`
// semitones apart, or three side by side, are shorthand for one on the highest.
Chord recognise(const HeldNotes& keys, int firstKey, int nearKeys);

// The chord of the scale on a key. `sevenths` and `ninths`, 0..3, tell how freely those are added.
Chord chordInScale(int key, const ScaleMessage& scale, int sevenths, int ninths);

// The most similar chord that has only tones of the scale.
Chord corrected(const Chord& chord, const ScaleMessage& scale);

// 0 for a note of the scale, else the semitone up or down that leads into it.
int stepIntoScale(int note, const ScaleMessage& scale);

// A note of a phrase that was written over C, as it fits this chord; it stays in its octave.
int fittedTo(const Chord& chord, int note);

}  // namespace Zov::N4::chords
