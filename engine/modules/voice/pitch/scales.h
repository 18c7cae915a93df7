// Keys and scales to sing in, and the glide of a voice's shift to the note that was chosen.
#pragma once

#include <algorithm>
#include <cstdint>

#include "framework/kxParameterType.h"

namespace Zov::N4 {

inline const kxParameterTypeString scaleKeyType("A|A#|B|C|C#|D|D#|E|F|F#|G|G#");
inline const kxParameterTypeString scaleNameType(
    "Major|Minor|Harm Min|Melo Min|Dorian|Phrygian|Lydian|Mixo|Locrian|Chromatic|Penta|Maj Triad|Min Triad|Root");
inline const kxParameterTypeFloat referencePitchType(420, 460, "%.1f", "Hz");

// Notes count semitones from any A.
inline int pitchClassOf(int note) {
    return (note % 12 + 12) % 12;
}

struct KeyAndScale {
    int key = 0, scale = 0;  // places in the two lists

    // Semitones from a note to the one of the scale that it moves to; 0 for the scale's own.
    int stepToScale(int note) const {
        // clang-format off
        static constexpr std::int8_t steps[][12] = {
            {0,  1,  0,  1,  0,  0,  1,  0,  1,  0,  1,  0},
            {0,  1,  0,  0, -1,  0,  1,  0,  0, -1,  0, -1},
            {0,  1,  0,  0, -1,  0,  1,  0,  0, -1,  1,  0},
            {0,  1,  0,  0, -1,  0,  1,  0,  1,  0,  1,  0},
            {0,  1,  0,  0, -1,  0,  1,  0,  1,  0,  0, -1},
            {0,  0, -1,  0, -1,  0,  1,  0,  0, -1,  0, -1},
            {0,  1,  0,  1,  0,  1,  0,  0,  1,  0,  1,  0},
            {0,  1,  0,  1,  0,  0,  1,  0,  1,  0,  0, -1},
            {0,  0, -1,  0, -1,  0,  0, -1,  0, -1,  0, -1},
            {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0},
            {0, -1,  1,  0, -1,  0,  1,  0, -1, -2,  0, -1},
            {0, -1, -2,  1,  0, -1,  1,  0, -1, -2,  2,  1},
            {0, -1,  1,  0, -1,  2,  1,  0, -1, -2,  2,  1},
            {0, -1, -2, -3, -4, -5, -6,  5,  4,  3,  2,  1},
        };
        // clang-format on
        return steps[scale][pitchClassOf(note - key)];
    }
};

// A note starts with the retune time; over its first 200 ms a short one grows longer, which spares the vibrato.
struct ShiftGlide {
    void setRetuneTime(float ms) {
        quickMs = ms;
        slowMs = ms < 5 ? ms : ms < 20 ? (ms - 4) * 5 : std::max(ms, 80.0f);
    }

    // Once a period of the voice.
    void approach(float target, float periodMs) {
        constexpr float largestStep = 2;
        const float age = std::min(voicedMs * 0.005f, 1.0f);
        const float share = std::min(2 * periodMs / ((1 - age) * quickMs + age * slowMs), 1.0f);
        shift += std::clamp(share * (target - shift), -largestStep, largestStep);
        voicedMs += periodMs;
    }

    float shift = 0;  // semitones
    float voicedMs = 0, quickMs = 1, slowMs = 1;
};

}  // namespace Zov::N4
