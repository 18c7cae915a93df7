// One voice's partials on their way through the shaper slots, before they reach the oscillators.
#pragma once

#include <cstdint>

#include "synth/PartialBank.h"

namespace Zov::Spectral {

struct Spectrum {
    static constexpr int size = PartialBank::harmonics;

    int partials = 256;    // as many as a tone may use
    int count = 256;       // as many as can be heard at this pitch: loops end here; a multiple of 16
    bool retuned = false;  // a shaper changed ratios
    bool ringing = false;  // a shaper will still sound when nothing comes in

    // [i] belongs to harmonic i + 1.
    PartialBank::Array level;        // linear
    PartialBank::Array left, right;  // what each side gets of it, 1 in the centre
    PartialBank::Array ratio;        // frequency over the fundamental
};

// Numbers that depend on the harmonic only.
struct HarmonicTable {
    HarmonicTable();
    PartialBank::Array number, log2, inverse;
    PartialBank::Array scatter;  // 0..1 by chance: keeps what partials do by themselves out of step
};
extern const HarmonicTable harmonic;

}  // namespace Zov::Spectral
