// Patterns as MIDI files, and what of their notes such a file has no place for.
#pragma once

#include <optional>

#include "engine/patterns/Image.h"
#include "engine/patterns/MidiFile.h"

namespace Zov::N4 {

// One for each note of an exported file. An editor keeps them and hands them back before it imports that file.
struct NoteExtras {
    float pitch = 0, decay = 1, filter = 1, level = 1, pan = 0, reverse = 0;
    float unused[2] = {};
    float grid = 0, glide = 0, spare = 0;
};
static_assert(sizeof(NoteExtras) == 44);

// As many as are whole. Their values are finite; their ranges are the caller's to check.
std::vector<NoteExtras> readNoteExtras(ImageView records);

// With all events in its one track; nothing when it isn't a MIDI file.
std::optional<MidiFileReader> readSequenceFile(ImageView image);
std::optional<MidiFileReader> loadSequenceFile(const std::string& path);

inline bool isNoteOn(const MidiFileEvent& event) {
    return (event.status & 0xF0) == 0x90 && event.data2 > 0;
}
inline bool isNoteOff(const MidiFileEvent& event) {
    return (event.status & 0xE0) == 0x80 && !isNoteOn(event);
}

inline constexpr char ownSequenceName[] = "Morvell";  // by which our own files are known

// A file with its head written and the named track open.
MidiFileWriter beginSequenceFile(const char* trackName, double tempo);
Image finishSequenceFile(MidiFileWriter& writer);

}  // namespace Zov::N4
