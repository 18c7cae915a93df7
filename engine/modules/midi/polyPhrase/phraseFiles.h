// Phrases of the polyphonic sequencer from and to MIDI files.
#pragma once

#include "engine/modules/midi/polyPhrase/PolyPhrase.h"
#include "engine/patterns/sequenceFile.h"

namespace Zov::N4::polyPhrase {

// The first four bars, not quantized, without the notes below 48; one without an end is `grid` long. The `extras` are
// used when there is one for each note-on.
PolyPhrase importPhrase(const MidiFileReader& file, const std::vector<NoteExtras>& extras, double grid);

// Of the notes in the loop that aren't muted and have a MIDI number. The file is empty when there are none.
Image exportPhrase(const PolyPhrase& phrase, double tempo);
std::vector<NoteExtras> collectNoteExtras(const PolyPhrase& phrase, double grid);

}  // namespace Zov::N4::polyPhrase
