// The recorded wheels of an organ: twelve loops, one for each note of the octave, each with eight octaves side by side.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>

#include "engine/dsp/Lanes.h"

namespace Zov::N4 {

// A view into the bytes of a file, which are little-endian:
//     4        float32  ln(sample rate / 44100)
//     16 + 4g  int32    where group g starts, in 16-bit values from the start of the file
//     64 + 4g  int32    the length of its loop in values, eight to a frame
struct Tonewheels {
    static constexpr int groupCount = 12, octaves = 8, frameSize = octaves * sizeof(std::int16_t);
    static std::optional<Tonewheels> read(std::span<const char> bytes);  // nothing unless all loops lie inside

    // The frame's lower four octaves times `weights[0]` plus its upper four times `weights[1]`.
    static Lanes weigh(const char* frame, const Lanes weights[2]) {
        using Shorts = std::int16_t __attribute__((vector_size(16)));
        using Ints = std::int32_t __attribute__((vector_size(16)));
        Shorts values;
        std::memcpy(&values, frame, frameSize);
        const auto widen = [](Shorts twice) {
            return __builtin_convertvector(reinterpret_cast<Ints>(twice) >> 16, Lanes);
        };
        return widen(__builtin_shufflevector(values, values, 0, 0, 1, 1, 2, 2, 3, 3)) * weights[0] +
               widen(__builtin_shufflevector(values, values, 4, 4, 5, 5, 6, 6, 7, 7)) * weights[1];
    }

    float sampleRate = 44100;
    std::array<std::span<const char>, groupCount> loops;  // from C upwards
};

}  // namespace Zov::N4
