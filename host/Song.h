// A MIDI file on the host's clock.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <vector>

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

// Reads formats 0 and 1. Throws a std::runtime_error that says what is wrong.
Song readMidiFile(const std::filesystem::path& path, double sampleRate);
