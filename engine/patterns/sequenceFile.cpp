#include "engine/patterns/sequenceFile.h"

#include <array>
#include <bit>
#include <cmath>

namespace Zov::N4 {
namespace {

std::optional<MidiFileReader> merged(MidiFileReader reader) {
    if (reader.tracks.empty()) return {};
    reader.mergeTracks();
    return reader;
}

}  // namespace

std::vector<NoteExtras> readNoteExtras(ImageView records) {
    std::vector<NoteExtras> list;
    for (std::array<float, sizeof(NoteExtras) / sizeof(float)> values; takeFrom(records, values);) {
        for (float& value : values)
            if (!std::isfinite(value)) value = 0;
        list.push_back(std::bit_cast<NoteExtras>(values));
    }
    return list;
}

std::optional<MidiFileReader> readSequenceFile(ImageView image) {
    MidiFileReader reader;
    reader.parse(image.data(), image.size());
    return merged(std::move(reader));
}

std::optional<MidiFileReader> loadSequenceFile(const std::string& path) {
    return merged(MidiFileReader::load(path.c_str()));
}

MidiFileWriter beginSequenceFile(const char* trackName, double tempo) {
    MidiFileWriter writer(65536);
    writer.begin(ownSequenceName, "Exported from a pattern sequencer");
    writer.writeTempo(tempo);
    writer.beginTrack(trackName);
    return writer;
}

Image finishSequenceFile(MidiFileWriter& writer) {
    const ImageView file = std::as_bytes(std::span(writer.finish()));
    return {file.begin(), file.end()};
}

}  // namespace Zov::N4
