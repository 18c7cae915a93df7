// Lengths in notes that tempo-synced parameters choose from.
#pragma once

#include <span>

#include "framework/kxParameterType.h"
#include "framework/kxStreamInfo.h"

// A list as the parameter shows it, and what each entry is worth.
struct NoteValues {
    kxParameterTypeString type;
    std::span<const float> values;

    float at(float x) const { return values[static_cast<std::size_t>(type.stepOf(x))]; }  // x: normalised, any value
};

extern const NoteValues lfoNoteValues;          // cycles per quarter note
extern const NoteValues delayNoteValues;        // eighth notes
extern const NoteValues longDelayNoteValues;    // quarter notes
extern const NoteValues arpeggioNoteValues;     // quarter notes
extern const NoteValues alternationNoteValues;  // quarter notes

// Frames of so many quarter notes at the stream's tempo: at least 2, and halved until their whole part fits a line of
// `longest` frames (2 or more), so that the echoes stay in time.
float syncedLength(const kxStreamInfo& stream, float quarterNotes, int longest);
float fittedLength(double frames, int longest);  // the same for a length that is in frames already
