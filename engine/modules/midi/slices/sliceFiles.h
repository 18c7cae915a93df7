// Variations from the slices of a loop, and from and to MIDI files.
#pragma once

#include "engine/content/BeatAnalysis.h"
#include "engine/modules/midi/slices/SlicePattern.h"
#include "engine/patterns/sequenceFile.h"

namespace Zov::N4::slices {

// Each slice at its own time, and its tag into `tags`. Nothing when they are too many.
std::optional<SlicePattern> patternOfLoop(const BeatAnalysis& beats, SliceTags& tags);

// Slice n is note 48 + n; beyond 127 it goes on from note 0 of the second channel. Controller 119 tells its tag.
struct SliceImport {
    std::vector<NoteExtras> extras;  // of the file to come; they count when it has as many notes
    std::int32_t tag = -1;           // the last one that any file has told

    // With `tags` the file is a slice player's, which tells the tags of a loop.
    SlicePattern read(const MidiFileReader& file, double barLength, SliceTags* tags = nullptr);
};
void readTags(const MidiFileReader& file, SliceTags& tags);

// Of the events that are heard; empty when there are none.
Image exportPattern(const SlicePattern& pattern, const SliceTags& tags, double tempo);
std::vector<NoteExtras> extrasOf(const SlicePattern& pattern, double editGrid);

}  // namespace Zov::N4::slices
