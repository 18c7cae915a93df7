#include "synth/Spectrum.h"

#include <cmath>

#include "synth/fastmath.h"

namespace Zov::Spectral {

HarmonicTable::HarmonicTable() {
    for (int i = 0; i < PartialBank::capacity; ++i) {
        number[i] = static_cast<float>(i + 1);
        log2[i] = std::log2(number[i]);
        inverse[i] = 1 / number[i];
        scatter[i] = hash01(static_cast<std::uint32_t>(i) * 4099u + 7);
    }
}

const HarmonicTable harmonic;

}  // namespace Zov::Spectral
