// How the synthesizers and the players of samples are played for their figures.
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <fstream>

#include "benchmarks/engine/modules/moduleCost.h"
#include "framework/keyedData.h"

namespace {

// Five seconds of stereo in 16 bits, long enough for the highest key, with an attack on each beat for what cuts slices.
void loadSample(kxDSP& player) {
    constexpr std::uint32_t rate = 44100, frames = 5 * rate;
    const std::uint32_t head[] = {0x46464952, 36 + 4 * frames, 0x45564157, 0x20746D66, 16,        0x00020001,
                                  rate,       4 * rate,        0x00100004, 0x61746164, 4 * frames};
    std::vector<std::int16_t> data(2 * frames);
    for (std::size_t i = 0; i < data.size(); ++i)
        data[i] = static_cast<std::int16_t>(20000 * std::exp(-3.0 * (i % rate) / rate) * std::sin(0.02 * i));
    const std::string path =
        std::filesystem::temp_directory_path() / ("zelk-keys-" + std::to_string(getpid()) + ".wav");
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(head), sizeof head)
        .write(reinterpret_cast<const char*>(data.data()), 4 * frames);
    tell(player, dynamic_cast<kxDSP::kxParameter&>(*player.getAttribute("Content")).index, path);
    std::filesystem::remove(path);
}

const PlayedAs sampler("Sampler", {.setUp = loadSample});
const PlayedAs stretcher("Stretcher", {.setUp = loadSample});
const PlayedAs slices("SlicePlayer", {.setUp = loadSample, .keys = {48, 49, 50, 51, 52, 53, 54, 55}, .seconds = 0.5});
const PlayedAs preview("Preview", {.values = {{"Sync", 0}, {"Play", 1}}, .setUp = loadSample});
const PlayedAs poly("AnaloguePoly", {.values = {{"Osc1Quad", 1}, {"Osc2Quad", 1}, {"Doubling", 1}}});
const PlayedAs piano("ElectricPianoModel",
                     {.values = {{"BellMix", 0.5f}, {"BellDecay", 0.8f}, {"NoiseMix", 0.3f}, {"TremoloDepth", 0.5f}},
                      .seconds = 1});

}  // namespace
