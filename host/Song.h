// A MIDI file on the host's clock.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "host/files.h"

struct TimedMidi {
    std::int64_t sample;
    std::array<std::uint8_t, 3> bytes;
};

struct TempoChange {
    std::int64_t sample;
    double tempo;  // quarter notes a minute
    std::int32_t numerator, denominator;
};

struct Song {
    std::vector<TimedMidi> events;    // channel messages in the order of time
    std::vector<TempoChange> tempos;  // the first at 0
    std::int64_t length = 0;          // samples up to the last event
};

// Of formats 0 and 1. Throws as readFile() expects it.
Song parseMidiFile(Bytes file, double sampleRate);

// For an instrument that plays a whole band's song alone: the keys of drums mean no pitches. Drums without a band stay.
void leaveOutDrums(Song& song);
