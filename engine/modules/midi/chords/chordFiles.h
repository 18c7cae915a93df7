// Chord patterns from and to MIDI files.
#pragma once

#include "engine/modules/midi/chords/StepPicker.h"
#include "engine/patterns/sequenceFile.h"

namespace Zov::N4::chords {

// Note numbers are the codes of steps, quarter notes their units. The loop is whole bars long.
ChordPattern importPattern(const MidiFileReader& file, double barLength);

// What a pattern is played with.
struct Performance {
    Voicing voicing;
    int root;
    Touch touch;
    double speed, tempo, sampleRate;
};

// One pass as the notes that are heard, of the five kinds of step that an editor draws. Empty without any.
Image exportPattern(const ChordPattern& pattern, const Performance& performance);

}  // namespace Zov::N4::chords
