// What a harmony voice sings to a lead: an interval, a note, or a tone of the chord that is played.
#pragma once

#include "engine/modules/voice/pitch/scales.h"

namespace Zov::N4 {

struct Harmony {
    enum Mode { Scale, Chroma, Fixed, Triad, Root, RootAndScale };
    static const kxParameterTypeString modeType;
    static const kxParameterTypeString scaleNotes, chromaNotes, fixedNotes, triadNotes, rootNotes;
    static const kxParameterType& notesOf(Mode mode);

    struct Context {
        KeyAndScale scale;
        int chord = -1;     // as CurrentOrLastTriad tells it
        int rootSplit = 0;  // roots below this pitch class lie an octave higher
    };

    Harmony() = default;
    Harmony(Mode mode, float note);  // note: normalised, in the mode's list

    // In semitones. The lead's pitch counts from the reference A as 60. Unison where a chord is needed and none was
    // played yet.
    float shiftFor(float pitch, const Context& context) const;

    Mode mode = Scale;
    int interval = 0;  // semitones; in Fixed from the A three octaves below the reference, in Triad tones of the chord
};

}  // namespace Zov::N4
