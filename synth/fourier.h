// The Fourier transform behind noise bands and wave analysis. Not for the audio thread.
#pragma once

#include <complex>
#include <span>

namespace Zov::Spectral {

// In place, for a power of two of values; forward with e^-i, back with e^+i, neither scaled.
void transform(std::span<std::complex<float>> values, bool back = false);

}  // namespace Zov::Spectral
