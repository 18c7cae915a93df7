// Pictures of the sound for the editor: one column of two bytes for each pixel, in memory that stays where it is.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "synth/WaveReader.h"
#include "synth/parameters.h"

namespace Zov::Spectral {

// One moment of the newest note. The interface thread asks for it, the audio thread fills it in and hands it back.
struct SpectrumShot {
    enum State { Idle, Wanted, Taken };
    std::atomic<int> state{Idle};

    int count = 0;
    float fundamental = 261.6f;                            // Hz
    std::array<PartialBank::Array, slotCount + 1> levels;  // before the first slot and after each
    PartialBank::Array sound;                              // what is heard of it
    float noise = 0;                                       // the share of noise
    std::array<float, waveSlotCount> waveFrame{-1, -1, -1};
    WaveSettings waves;  // after modulation
};

struct DisplayColumn {
    std::uint8_t total = 0;   // height in pixels
    std::uint8_t second = 0;  // bars: height of the lower part; waves: length of the strip
};
static_assert(sizeof(DisplayColumn) == 2);

class Displays {
public:
    static constexpr int slotWidth = 160, slotHeight = 47;
    static constexpr int mainWidth = 769, mainHeight = 80;  // drawn at any height
    static constexpr int waveWidth = 182, waveHeight = 78;

    std::array<std::array<DisplayColumn, slotWidth>, slotCount + 1> columns{};  // [0] the sound itself, [1 + slot]
    std::array<DisplayColumn, mainWidth> main{};
    std::array<std::array<DisplayColumn, waveWidth>, 2> waves{};  // the two files of Double Wave

    // Interface thread. The slot that holds the Wave shaper shows its file instead, -1 for none.
    void draw(const SpectrumShot& shot, int waveSlot);
    void drawWave(int file, const WaveSpectrum* wave);      // file 0 or 1 of Double Wave
    void drawSlotWave(int slot, const WaveSpectrum* wave);  // the file of the Wave shaper
    void clearSpectra(int waveSlot);
};

}  // namespace Zov::Spectral
