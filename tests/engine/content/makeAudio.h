// Audio files made from scratch, for tests. Written without a look at the reader, from the containers' byte layouts.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "framework/N4File.h"

// A file in memory.
class MemoryFile final : public N4File {
public:
    explicit MemoryFile(std::string& bytes) : bytes_(bytes) {}
    std::int64_t size() const override { return static_cast<std::int64_t>(bytes_.size()); }
    std::int64_t position() const override { return position_; }
    bool seek(std::int64_t offset) override;
    std::int64_t read(void* buffer, std::int64_t length) override;
    bool write(const void* data, std::int64_t length) override;

private:
    std::string& bytes_;
    std::int64_t position_ = 0;
};

template <typename Value>
std::string little(Value value) {
    std::string bytes(sizeof value, '\0');
    std::memcpy(bytes.data(), &value, sizeof value);
    return bytes;
}
template <typename Value>
std::string big(Value value) {
    const std::string bytes = little(value);
    return {bytes.rbegin(), bytes.rend()};
}

enum class Container { Wav, WavExtensible, Rf64, Wave64, Aiff, Aifc, Caf };

struct AudioLayout {
    Container container = Container::Wav;
    int bits = 16;
    bool isFloat = false;
    int channels = 1;
    int rate = 44100;
    int frames = 1000;
    bool littleEndian = false;  // where the container leaves the choice: AIFC of 16 bits, CAF
};

using Signal = std::function<double(int frame, int channel)>;
using Chunks = std::vector<std::pair<std::string, std::string>>;

std::string makeAudio(const AudioLayout& layout, const Signal& signal, const Chunks& before = {},
                      const Chunks& after = {});

std::string samplerChunk(int root, double sharp, std::uint32_t loopStart, std::uint32_t lastLoopFrame);
std::string tempoChunk(float tempo, std::uint32_t flags = 0, int root = 0);
