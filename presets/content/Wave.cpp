#include "presets/content/Wave.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <fstream>

namespace {

std::string little(std::uint32_t value, int size) {
    std::string bytes;
    for (; size > 0; --size, value >>= 8) bytes += static_cast<char>(value);
    return bytes;
}

std::string chunk(const char* name, const std::string& body) {
    return name + little(static_cast<std::uint32_t>(body.size()), 4) + body;
}

}  // namespace

void Wave::write(const std::filesystem::path& file) const {
    const int frameSize = channels * coding / 8;
    std::string chunks = chunk("fmt ", little(coding == Float32 ? 3 : 1, 2) + little(channels, 2) + little(rate, 4) +
                                           little(rate * frameSize, 4) + little(frameSize, 2) + little(coding, 2));
    if (loopFrames > 0) {
        std::string sampler;
        for (const int word : {0, 0, 1'000'000'000 / rate, 60, 0, 0, 0, 1, 0}) sampler += little(word, 4);  // one loop
        for (const int word : {0, 0, 0, loopFrames - 1, 0, 0}) sampler += little(word, 4);  // forwards, for ever
        chunks += chunk("smpl", sampler);
    }
    std::string data;
    for (const float x : samples)
        data += coding == Float32 ? little(std::bit_cast<std::uint32_t>(x), 4)
                                  : little(static_cast<int>(std::lround(std::clamp(x, -1.0f, 1.0f) * 32767)), 2);

    std::filesystem::create_directories(file.parent_path());
    if (!(std::ofstream(file, std::ios::binary) << chunk("RIFF", "WAVE" + chunks + chunk("data", data)) << std::flush))
        throw std::runtime_error(file.string() + " can't be written");
}
