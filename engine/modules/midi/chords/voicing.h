// Spreads a chord over the keyboard as an instrument would, and leads its voices.
#pragma once

#include <array>
#include <optional>

#include "engine/modules/midi/chords/chords.h"

namespace Zov::N4::chords {

enum class ChordLayout { Wide, Piano, Guitar, Strings, Brass, ThreeNote, TwoNote, Octaves };

// A note for each voice, rising; 0 where the voice is silent.
inline constexpr int voiceCount = 7;
using Voicing = std::array<int, voiceCount>;

// On C. Variant 0 always exists, 1 and 2 in some layouts.
std::optional<Voicing> voicingOf(ChordLayout layout, int type, int variant);

struct VoicingRules {
    ChordLayout layout = ChordLayout::Wide;
    int lowestBass = 0;
    bool inverts = true;  // may take other variants than 0
};

// The variant, in the chord's own octave or the one below, that lies nearest to an earlier chord.
Voicing voiceChord(const Chord& chord, const VoicingRules& rules, const std::optional<Voicing>& earlier);

}  // namespace Zov::N4::chords
