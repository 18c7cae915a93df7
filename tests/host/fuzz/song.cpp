#include <cstdlib>
#include <stdexcept>

#include "host/Song.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    try {
        const Song song = parseMidiFile({data, size}, 44100);
        std::int64_t last = 0;
        for (const TimedMidi& event : song.events) {
            if (event.sample < last || event.bytes[0] < 0x80) std::abort();
            last = event.sample;
        }
        for (const TempoChange& change : song.tempos)
            if (!(change.tempo > 0) || change.numerator < 1 || change.denominator < 1) std::abort();
    } catch (const std::runtime_error&) {  // the one way in which it may fail
    }
    return 0;
}
