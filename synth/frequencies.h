// Where the partials stand: frequency distortion and the slow drift of each one.
#pragma once

#include <string>

#include "synth/Spectrum.h"

namespace Zov::Spectral {

std::string distortionNames();  // "Stretch|Compress|..."

// Moves the partials from `first` on away from their harmonic places; type is a position in that list.
void distortFrequencies(Spectrum& spectrum, int type, float depth, float first);

// A fixed detuning of up to 3 cents.
void detunePartials(Spectrum& spectrum);

// Each partial from `first` on wanders by itself; position rises with time, by 1 in an average swing.
void driftPartials(Spectrum& spectrum, float cents, float first, float position, std::uint32_t seed);

}  // namespace Zov::Spectral
