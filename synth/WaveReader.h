// How one voice travels through the analysed files.
#pragma once

#include <array>

#include "synth/PartialBank.h"
#include "synth/Settings.h"
#include "synth/WaveSpectrum.h"

namespace Zov::Spectral {

constexpr int waveSlotCount = 3;  // the Wave shaper's file and the Double Wave's two

using WaveFiles = std::array<std::shared_ptr<const WaveSpectrum>, waveSlotCount>;

struct WaveReader {
    const WaveFiles* files = nullptr;
    WaveSettings settings;  // after modulation

    // Seconds travelled in each file.
    std::array<float, waveSlotCount> travelled{};
    // The frame that each file is read at, for the displays; negative when it isn't.
    std::array<float, waveSlotCount> frame{-1, -1, -1};

    const WaveSpectrum* file(int slot) const { return files ? (*files)[slot].get() : nullptr; }

    // Moves on within a part of the file, both ends 0..1, and round in circles.
    void travel(int slot, float seconds, float start, float end);

    // The levels where the file stands, for partials 1 to `count`, in proportion to a sawtooth's. Partial n gets what
    // belongs to harmonic n * stretch.
    void read(int slot, int channel, float stretch, int count, float* levels) const;
};

}  // namespace Zov::Spectral
