#include "engine/modules/midi/chords/chords.h"

#include <algorithm>
#include <bit>

#include "engine/patterns/phraseLists.h"

namespace Zov::N4::chords {
namespace {

enum { Major, Minor, Seventh, MinorSeventh, MinorSixth = 5 };  // among the types

// clang-format off
// Types by scale, degree, sevenths and ninths.
constexpr std::uint8_t scaleChords[2][12][4][4] = {
    {
        {{ 0,  0, 20, 20}, { 0,  0, 20, 20}, { 0,  0, 20, 20}, { 6,  6, 24, 24}},
        {{13, 13, 13, 13}, {13, 13, 13, 13}, {14, 14, 14, 14}, {14, 14, 14, 14}},
        {{ 1,  1, 21, 21}, { 1,  1, 21, 21}, { 3,  3, 19, 19}, { 3,  3, 19, 19}},
        {{ 8,  8,  8,  8}, { 8,  8,  8,  8}, { 8,  8,  8,  8}, { 8,  8,  8,  8}},
        {{ 1,  1,  1,  1}, { 1,  1,  1,  1}, { 3,  3,  3,  3}, { 3,  3,  3,  3}},
        {{ 0,  0, 20, 20}, { 0,  0, 20, 20}, { 0,  0, 20, 20}, { 6,  6, 24, 24}},
        {{13, 13, 13, 13}, {13, 13, 13, 13}, {13, 13, 13, 13}, {13, 13, 13, 13}},
        {{ 0,  0, 20, 20}, { 2, 18, 18, 18}, { 2, 18, 18, 18}, { 6,  6, 24, 24}},
        {{ 8,  8,  8,  8}, { 8,  8,  8,  8}, { 8,  8,  8,  8}, { 8,  8,  8,  8}},
        {{ 1,  1, 21, 21}, { 1,  1, 21, 21}, { 3,  3, 19, 19}, { 3,  3, 19, 19}},
        {{ 0,  0, 20, 20}, { 0,  0, 20, 20}, { 0,  0, 20, 20}, { 6,  6, 24, 24}},
        {{13, 13, 13, 13}, {13, 13, 13, 13}, {14, 14, 14, 14}, {14, 14, 14, 14}},
    },
    {
        {{ 1,  1, 21, 21}, { 1,  1, 21, 21}, { 3,  3, 19, 19}, { 3,  3, 19, 19}},
        {{ 0,  0, 20, 20}, { 0,  0, 20, 20}, { 0,  0, 20, 20}, { 6,  6, 24, 24}},
        {{13, 13, 13, 13}, {13, 13, 13, 13}, {14, 14, 14, 14}, {14, 14, 14, 14}},
        {{ 0,  0, 20, 20}, { 0, 20, 20, 20}, { 0,  0, 20, 20}, { 6,  6, 24, 24}},
        {{13, 13, 13, 13}, {13, 13, 13, 13}, {14, 14, 14, 14}, {14, 14, 14, 14}},
        {{ 1,  1, 21, 21}, { 1,  1, 21, 21}, { 3,  3, 19, 19}, { 3,  3, 19, 19}},
        {{ 8,  8,  8,  8}, { 8,  8,  8,  8}, { 8,  8,  8,  8}, { 8,  8,  8,  8}},
        {{ 1,  1,  1,  1}, { 3,  3,  3,  3}, { 3,  3,  3,  3}, { 3,  3,  3,  3}},
        {{ 0,  0, 20, 20}, { 0,  0, 20, 20}, { 0,  0, 20, 20}, { 6,  6, 24, 24}},
        {{13, 13, 13, 13}, {13, 13, 13, 13}, {13, 13, 13, 13}, {13, 13, 13, 13}},
        {{ 0,  0, 20, 20}, { 0, 20, 20, 20}, { 2,  2, 18, 18}, { 6,  6, 24, 24}},
        {{13, 13, 13, 13}, {13, 13, 13, 13}, {14, 14, 14, 14}, {14, 14, 14, 14}},
    },
};

// Where each degree of a phrase goes, by type.
constexpr std::uint8_t fittedDegrees[chordTypeCount][12] = {
    {0, 1, 2, 4, 4, 5, 6, 7, 8, 9, 10, 11},  // major
    {0, 1, 2, 3, 3, 5, 6, 7, 8, 9, 10, 11},  // min
    {0, 1, 2, 4, 4, 5, 6, 7, 8, 9, 10, 10},  // 7
    {0, 1, 2, 3, 3, 5, 6, 7, 8, 9, 10, 10},  // min7
    {0, 1, 2, 4, 4, 5, 6, 7, 9, 9, 10, 11},  // 6
    {0, 1, 2, 3, 3, 5, 6, 7, 9, 9, 10, 11},  // min6
    {0, 1, 2, 4, 4, 5, 6, 7, 8, 9, 11, 11},  // maj7
    {0, 1, 2, 3, 3, 5, 6, 7, 8, 9, 11, 11},  // min(maj7)
    {0, 1, 2, 4, 4, 5, 6, 8, 8, 9, 10, 11},  // aug
    {0, 1, 2, 4, 4, 5, 6, 8, 8, 9, 10, 10},  // aug7
    {0, 1, 2, 4, 4, 5, 6, 6, 8, 9, 10, 11},  // (b5)
    {0, 1, 2, 3, 3, 5, 6, 6, 8, 9, 10, 10},  // min7b5
    {0, 1, 2, 4, 4, 5, 6, 6, 8, 9, 11, 11},  // maj7b5
    {0, 1, 2, 3, 3, 5, 6, 6, 8, 9, 10, 11},  // dim
    {0, 1, 2, 3, 3, 5, 6, 6, 8, 9, 10, 10},  // dim7
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11},  // sus4
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 10},  // 7sus4
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11},  // sus2
    {0, 2, 2, 4, 4, 5, 6, 7, 8, 9, 10, 10},  // 9
    {0, 2, 2, 3, 3, 5, 6, 7, 8, 9, 10, 10},  // min9
    {0, 2, 2, 4, 4, 5, 6, 7, 8, 9, 10, 11},  // (add9)
    {0, 2, 2, 3, 3, 5, 6, 7, 8, 9, 10, 11},  // min(add9)
    {0, 2, 2, 4, 4, 5, 6, 7, 9, 9, 10, 11},  // 6/9
    {0, 2, 2, 3, 3, 5, 6, 7, 8, 9, 10, 11},  // min6/9
    {0, 2, 2, 4, 4, 5, 6, 7, 8, 9, 11, 11},  // maj9
    {0, 1, 1, 4, 4, 5, 6, 7, 8, 9, 10, 10},  // 7(b9)
};
// clang-format on

unsigned transposed(unsigned tones, int semitones) {
    const int up = pitchClass(semitones);
    return (tones << up | tones >> (12 - up)) & 0xFFF;
}

// `tones` count from the bass. A chord on the bass goes before any inversion.
Chord chordOfTones(unsigned tones, int bass) {
    for (int type = 0; type < chordTypeCount; ++type)
        if (chordTypes[type].tones() == tones) return {pitchClass(bass), type};
    for (int type = 0; type < chordTypeCount; ++type) {
        if (type == MinorSixth) continue;  // its inversions are heard as min7b5
        for (int inBass = 1; inBass < 12; ++inBass)
            if (transposed(chordTypes[type].tones(), -inBass) == tones) return {pitchClass(bass - inBass), type};
    }
    return {};
}

constexpr int outOfScale = 1000000;

// By ear: a new root costs as much as two tones that change, and a tone too few more than one too many.
int replacementCost(const Chord& chord, int type, int shift, const ScaleMessage& scale) {
    const unsigned before = chordTypes[chord.type].tones(), after = chordTypes[type].tones();
    for (int tone = 0; tone < 12; ++tone)
        if ((after >> tone & 1) && stepIntoScale(chord.root + shift + tone, scale) != 0) return outOfScale;
    const int added = std::popcount(after) - std::popcount(before);
    return 20 * (shift != 0) + (type != chord.type) + (added < 0 ? 100 : 50 * (added > 0)) +
           10 * std::popcount(transposed(before, shift) & ~after);
}

}  // namespace

std::string Chord::name(std::size_t suffixWidth) const {
    constexpr const char* roots[] = {"C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"};
    std::string suffix = *this ? chordTypes[type].suffix : "";
    suffix.resize(std::max(suffix.size(), suffixWidth), ' ');
    return (*this ? roots[root] : " ") + suffix;
}

Chord recognise(const HeldNotes& keys, int firstKey, int nearKeys) {
    int count = 0, lowest = HeldNotes::capacity, highest = 0;
    unsigned classes = 0;
    for (int i = 0; i < keys.count(); ++i) {
        const int key = keys.note(i);
        if (key < firstKey) continue;
        ++count;
        lowest = std::min(lowest, key);
        highest = std::max(highest, key);
        classes |= 1u << key % 12;
    }
    if (count == 0) return {};
    if (const Chord known = chordOfTones(transposed(classes, -lowest), lowest)) return known;
    const bool isBlack = stepIntoScale(lowest, {.type = 0, .root = 0}) != 0;
    if (count == 2 && highest - lowest <= nearKeys) return {highest % 12, isBlack ? Minor : Seventh};
    if (count == 3 && highest - lowest <= 2) return {highest % 12, MinorSeventh};
    return {lowest % 12, Major};
}

Chord chordInScale(int key, const ScaleMessage& scale, int sevenths, int ninths) {
    return {pitchClass(key), scaleChords[scale.type][pitchClass(key - scale.root)][sevenths][ninths]};
}

Chord corrected(const Chord& chord, const ScaleMessage& scale) {
    if (!chord) return chord;
    Chord best = chord;
    int lowestCost = outOfScale;
    for (int type = 0; type < chordTypeCount; ++type)
        for (const int shift : {0, stepIntoScale(chord.root, scale)})
            if (const int cost = replacementCost(chord, type, shift, scale); cost < lowestCost) {
                lowestCost = cost;
                best = {pitchClass(chord.root + shift), type};
            }
    return best;
}

int stepIntoScale(int note, const ScaleMessage& scale) {
    constexpr int steps[2][12] = {{0, 1, 0, 1, 0, 0, 1, 0, 1, 0, 1, 0}, {0, 1, 0, 0, -1, 0, 1, 0, 0, -1, 0, -1}};
    return steps[scale.type][pitchClass(note - scale.root)];
}

int fittedTo(const Chord& chord, int note) {
    if (!chord || note > 119) return note;
    return note / 12 * 12 + (fittedDegrees[chord.type][note % 12] + chord.root) % 12;
}

}  // namespace Zov::N4::chords
