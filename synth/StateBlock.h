// Everything that makes the sound of an instance, as bytes in sessions and presets.
#pragma once

#include <optional>
#include <span>

#include "synth/Morph.h"
#include "synth/WaveReader.h"

namespace Zov::Spectral {

struct StateBlock {
    std::array<std::string, slotCount> shapers;
    std::array<float, ParameterCount> values{};  // normalised, within 0..1
    MorphBlock morph;
    float preGain = 1;
    int userTarget = -1;
    std::string presetPath;
    std::array<std::string, waveSlotCount> wavePaths;
    WaveFiles waves;

    std::vector<char> write() const;
    // Nothing unless every byte has its place.
    static std::optional<StateBlock> read(std::span<const char> bytes);
};

}  // namespace Zov::Spectral
