#include "engine/modules/midi/chords/voicing.h"

#include <algorithm>
#include <cstdlib>

namespace Zov::N4::chords {
namespace {

constexpr int variantCount = 3;
constexpr int unplayable = 1000;  // as a cost

Voicing moved(Voicing notes, int semitones) {
    for (int& note : notes) note += note > 0 ? semitones : 0;
    return notes;
}

Voicing withoutGaps(const Voicing& notes) {
    Voicing packed{};
    std::ranges::remove_copy(notes, packed.begin(), 0);
    return packed;
}

// Steps up and down cancel out. Voices that all variants have in common don't count.
int voicingCost(const std::array<std::optional<Voicing>, variantCount>& variants, Voicing notes, Voicing earlier,
                int lowestBass) {
    if (withoutGaps(notes)[0] < lowestBass) return unplayable;
    if (std::ranges::count(notes, 0) == std::ranges::count(earlier, 0)) {
        notes = withoutGaps(notes);
        earlier = withoutGaps(earlier);
    }
    int motion = 0;
    for (int voice = 0; voice < voiceCount; ++voice) {
        const auto agrees = [&](const auto& variant) { return variant && (*variant)[voice] == (*variants[0])[voice]; };
        if (!std::ranges::all_of(variants, agrees) && notes[voice] > 0 && earlier[voice] > 0)
            motion += notes[voice] - earlier[voice];
    }
    return std::abs(motion);
}

}  // namespace

std::optional<Voicing> voicingOf(ChordLayout layout, int type, int variant) {
    const ChordType& chord = chordTypes[type];
    // Each above a C; the last two may be missing, and leave their voice to another note or silent.
    const auto third = [&](int c) { return c + chord.third; };
    const auto fifth = [&](int c) { return c + chord.fifth; };
    const auto seventh = [&](int c, int otherwise = 0) { return chord.seventh ? c + chord.seventh : otherwise; };
    const auto ninth = [&](int c, int otherwise = 0) { return chord.ninth ? c + chord.ninth : otherwise; };
    const auto oneOf = [variant](int count, std::initializer_list<Voicing> variants) {
        return variant < count ? std::optional(variants.begin()[variant]) : std::nullopt;
    };
    // clang-format off
    switch (layout) {
        case ChordLayout::Wide: return oneOf(3, {
            {36, fifth(36), third(48), 60, fifth(60), ninth(72, third(72)), seventh(72, 84)},
            {36, fifth(36), third(48), third(60), 72, seventh(72, fifth(72)), ninth(84, third(84))},
            {36, fifth(36), third(48), fifth(60), ninth(72, third(72)), seventh(72, 84), fifth(84)}});
        case ChordLayout::Piano: return oneOf(chord.seventh && chord.ninth ? 1 : 3, {
            {36, fifth(36), third(48), fifth(48), seventh(48), ninth(60, 60), third(60)},
            {36, fifth(36), third(48), third(60), fifth(60), seventh(60), ninth(72, 72)},
            {36, fifth(36), third(48), seventh(48), ninth(60, 60), third(60), fifth(60)}});
        case ChordLayout::Guitar: return oneOf(chord.ninth ? 1 : 2, {
            {36, fifth(36), seventh(36, 48), third(48), fifth(48), ninth(60, 60)},
            {0, 48, fifth(48), seventh(48, 60), third(60), fifth(60)}});
        case ChordLayout::Strings: return oneOf(3, {
            {36, fifth(36), seventh(36), ninth(48), third(48)},
            {fifth(36), ninth(48), third(48), seventh(48), 60},
            {third(48), 60, ninth(60), fifth(60), seventh(60)}});
        case ChordLayout::Brass: return oneOf(1, {{fifth(36), seventh(36), 48, ninth(48), third(48)}});
        case ChordLayout::ThreeNote: return oneOf(1, {{36, seventh(48, fifth(48)), third(60)}});
        case ChordLayout::TwoNote: return oneOf(1, {{36, seventh(36, third(36))}});
        case ChordLayout::Octaves: return oneOf(1, {{36, 48, 60}});
    }
    // clang-format on
    return {};
}

Voicing voiceChord(const Chord& chord, const VoicingRules& rules, const std::optional<Voicing>& earlier) {
    std::array<std::optional<Voicing>, variantCount> variants;
    for (int i = 0; i < variantCount; ++i) variants[i] = voicingOf(rules.layout, chord.type, i);
    Voicing best = moved(*variants[0], chord.root);
    if (!earlier) return best;

    int lowestCost = unplayable + 1;
    for (const int octave : {-12, 0})
        for (int i = 0; i < (rules.inverts ? variantCount : 1) && variants[i]; ++i) {
            const Voicing notes = moved(*variants[i], chord.root + octave);
            if (const int cost = voicingCost(variants, notes, *earlier, rules.lowestBass); cost < lowestCost) {
                lowestCost = cost;
                best = notes;
            }
        }
    return best;
}

}  // namespace Zov::N4::chords
