// Standard MIDI Files, parsed, merged and written again.
#include <cstdlib>

#include "engine/patterns/MidiFile.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace Zov::N4;
    MidiFileReader reader;
    if (!reader.parse(data, size)) return reader.tracks.empty() ? 0 : (std::abort(), 0);
    reader.mergeTracks();
    if (reader.tracks.size() > 1) std::abort();

    MidiFileWriter writer(500);
    writer.begin(reader.sequenceName.c_str(), nullptr);
    double time = 0;
    for (const auto& events : reader.tracks)
        for (const auto& event : events) {
            if (event.data1 > 127 && event.status >= 0x80) std::abort();
            writer.advance(event.time - time);
            time = event.time;
            writer.writeEvent(event.status, event.data1, event.data2);
        }
    const auto image = writer.finish();
    if (!image.empty() && !reader.parse(image.data(), image.size())) std::abort();
    return 0;
}
