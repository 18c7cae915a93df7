#include "engine/modules/level/recorder/loopFile.h"

#include <bit>

#include "engine/content/WavWriter.h"

namespace Zov::N4 {
namespace {

static_assert(std::endian::native == std::endian::little);

struct Header {
    char riff[4] = {'R', 'I', 'F', 'F'}, size[4] = {'_', '_', '_', '_'};  // the writer fills it in
    char wave[4] = {'W', 'A', 'V', 'E'}, format[4] = {'f', 'm', 't', ' '};
    std::uint32_t formatSize = 16;
    std::uint16_t encoding = 1, channels = 2;
    std::uint32_t sampleRate, bytesPerSecond = 6 * sampleRate;
    std::uint16_t bytesPerFrame = 6, bitsPerSample = 24;
};
static_assert(sizeof(Header) == 36);

struct TempoChunk {
    char id[4] = {'a', 'c', 'i', 'd'};
    std::uint32_t size = 24, flags = 5;
    std::uint16_t rootNote = 0, reserved[3] = {};
    std::uint32_t beats = 0;
    std::uint16_t meterDenominator = 4, meterNumerator = 4;
    float tempo;
};
static_assert(sizeof(TempoChunk) == 32);

}  // namespace

bool writeLoopFile(const std::string& path, std::span<const float> samples, float sampleRate, float tempo) {
    WavWriter writer(std::unique_ptr<N4File>(N4FileOpenHook(path.c_str(), true)));
    const Header header{.sampleRate = static_cast<std::uint32_t>(sampleRate)};
    const TempoChunk chunk{.tempo = tempo};
    return writer.file() && writer.file()->write(&header, sizeof header) &&
           writer.writeFrames24(samples.data(), std::ssize(samples)) && writer.file()->write(&chunk, sizeof chunk) &&
           writer.finish();
}

}  // namespace Zov::N4
