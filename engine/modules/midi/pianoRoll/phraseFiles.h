// Phrases of the piano roll from and to MIDI files.
#pragma once

#include "engine/modules/midi/pianoRoll/MonoPianoRollPhrase.h"
#include "engine/patterns/sequenceFile.h"

namespace Zov::N4::pianoRoll {

// With one of the `lanes` for each note-on the file is taken for our own: it keeps its place, its grid and its lanes.
// Any other begins with the bar of its first note and is quantized to 1/32 or 1/16T.
Phrase importPhrase(const MidiFileReader& file, const std::vector<NoteExtras>& lanes, double editGrid,
                    double barLength);

// Of the notes in the loop that aren't muted and have a MIDI number. The file is empty when there are none.
Image exportPhrase(const Phrase& phrase, double tempo);
std::vector<NoteExtras> saveLanes(const Phrase& phrase, double editGrid);

}  // namespace Zov::N4::pianoRoll
