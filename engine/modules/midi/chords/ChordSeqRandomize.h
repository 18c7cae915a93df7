// Variations of a chord pattern: new rhythms for each class of step, mixed into those that it has.
#pragma once

#include "engine/dsp/Noise.h"
#include "engine/modules/midi/chords/ChordPattern.h"

namespace Zov::N4::chords {

struct ChordSeqRandomize {
    float amount = 0.5f;  // 0..1, of which only the third that it lies in counts
    bool arpeggio = true, velocities = false, strums = false;

    void apply(ChordPattern& pattern, Noise& noise) const;  // the loop stays
};

}  // namespace Zov::N4::chords
