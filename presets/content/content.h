// What modules expect in the shared content folder, made from formulas. Each function writes its files below `folder`
// and throws when it can't.
#pragma once

#include <filesystem>

void makeCabinet(const std::filesystem::path& folder);     // for ConvolutionLeslie
void makeTonewheels(const std::filesystem::path& folder);  // for TonewheelOrgan
void makeDrumWaves(const std::filesystem::path& folder);   // these two for DrumSynth
void makeDrumSounds(const std::filesystem::path& folder, const std::filesystem::path& table);
