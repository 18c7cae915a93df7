// The bars of rhythm and melody that generators of phrases compose from, chosen by how much they are like a given
// phrase.
#pragma once

#include <array>
#include <span>
#include <vector>

namespace Zov::N4::phraseTemplates {

struct Beat {
    double start, length;
};
using Rhythm = std::vector<Beat>;    // a bar of four units
using Melody = std::array<int, 16>;  // semitones above the root of a minor key, for each sixteenth

// `remoteness` 0 gives the template that is most alike, 1 the one that is least so.
const Rhythm& pickRhythm(double notesPerUnit, double meanLength, double remoteness);
// By range and mean interval; a template's range is that of its first so many sixteenths.
const Melody& pickMelody(std::span<const int> pitches, int rangedSixteenths, double remoteness);

}  // namespace Zov::N4::phraseTemplates
