#include "tests/engine/content/makeAudio.h"

#include <algorithm>
#include <cmath>

bool MemoryFile::seek(std::int64_t offset) {
    if (offset < 0) return false;
    position_ = offset;
    return true;
}

std::int64_t MemoryFile::read(void* buffer, std::int64_t length) {
    const std::int64_t count = std::clamp<std::int64_t>(size() - position_, 0, length);
    if (count > 0) std::memcpy(buffer, bytes_.data() + position_, count);
    position_ += count;
    return count;
}

bool MemoryFile::write(const void* data, std::int64_t length) {
    if (size() < position_ + length) bytes_.resize(position_ + length);
    std::memcpy(bytes_.data() + position_, data, length);
    position_ += length;
    return true;
}

namespace {

std::string encode(const AudioLayout& layout, double value) {
    const bool isWave = layout.container <= Container::Wave64, isBig = !isWave && !layout.littleEndian;
    std::string bytes;
    if (layout.isFloat) {
        bytes = layout.bits == 32 ? little(static_cast<float>(value)) : little(value);
    } else {
        const double full = std::ldexp(1, layout.bits - 1);
        auto step = static_cast<std::int64_t>(std::clamp(std::floor(value * full + 0.5), -full, full - 1));
        if (layout.bits == 8 && isWave) step += 128;
        bytes = little(step).substr(0, layout.bits / 8);
    }
    if (isBig) std::reverse(bytes.begin(), bytes.end());
    return bytes;
}

std::string waveFormat(const AudioLayout& layout) {
    const int frameBytes = layout.channels * layout.bits / 8, tag = layout.isFloat ? 3 : 1;
    const bool extensible = layout.container == Container::WavExtensible;
    std::string format = little<std::uint16_t>(extensible ? 0xFFFE : tag) + little<std::uint16_t>(layout.channels) +
                         little<std::uint32_t>(layout.rate) + little<std::uint32_t>(layout.rate * frameBytes) +
                         little<std::uint16_t>(frameBytes) + little<std::uint16_t>(layout.bits);
    if (extensible) {
        format += little<std::uint16_t>(22) + little<std::uint16_t>(layout.bits) + little<std::uint32_t>(0);
        format += little<std::uint16_t>(tag) + std::string("\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71", 14);
    }
    return format;
}

std::string extendedFloat(int value) {  // 80 bits, for whole numbers above 0
    const int exponent = std::ilogb(value);
    return big<std::uint16_t>(16383 + exponent) + big<std::uint64_t>(std::uint64_t(value) << (63 - exponent));
}

std::string aiffFormat(const AudioLayout& layout) {
    std::string format = big<std::uint16_t>(layout.channels) + big<std::uint32_t>(layout.frames) +
                         big<std::uint16_t>(layout.bits) + extendedFloat(layout.rate);
    if (layout.container == Container::Aifc) {
        format += layout.isFloat ? (layout.bits == 32 ? "fl32" : "fl64") : layout.littleEndian ? "sowt" : "NONE";
        format += std::string("\0\0", 2);  // an empty name
    }
    return format;
}

std::string cafFormat(const AudioLayout& layout) {
    const std::uint32_t flags = (layout.isFloat ? 1 : 0) | (layout.littleEndian ? 2 : 0);
    return big<double>(layout.rate) + "lpcm" + big(flags) + big<std::uint32_t>(layout.channels * layout.bits / 8) +
           big<std::uint32_t>(1) + big<std::uint32_t>(layout.channels) + big<std::uint32_t>(layout.bits);
}

std::string waveId(const std::string& id) {
    return id + std::string("\xF3\xAC\xD3\x11\x8C\xD1\x00\xC0\x4F\x8E\xDB\x8A", 12);
}

std::string makeChunk(Container container, const std::string& id, std::string body) {
    const std::size_t size = body.size();
    const auto pad = [&](std::size_t unit) { body.resize((size + unit - 1) / unit * unit); };
    switch (container) {
        case Container::Wave64: pad(8); return waveId(id) + little<std::uint64_t>(24 + size) + body;
        case Container::Caf: return id + big<std::uint64_t>(size) + body;
        case Container::Aiff:
        case Container::Aifc: pad(2); return id + big<std::uint32_t>(size) + body;
        default: break;
    }
    pad(2);
    const bool isLong = container == Container::Rf64 && id == "data";
    return id + little<std::uint32_t>(isLong ? 0xFFFFFFFF : size) + body;
}

}  // namespace

std::string makeAudio(const AudioLayout& layout, const Signal& signal, const Chunks& before, const Chunks& after) {
    std::string data;
    for (int frame = 0; frame < layout.frames; ++frame)
        for (int channel = 0; channel < layout.channels; ++channel) data += encode(layout, signal(frame, channel));

    const Container container = layout.container;
    std::string body;
    const auto add = [&](const std::string& id, const std::string& bytes) { body += makeChunk(container, id, bytes); };
    switch (container) {
        case Container::Aiff:
        case Container::Aifc: add("COMM", aiffFormat(layout)); break;
        case Container::Caf: add("desc", cafFormat(layout)); break;
        case Container::Rf64:
            add("ds64", little<std::uint64_t>(0) + little<std::uint64_t>(data.size()) +
                            little<std::uint64_t>(layout.frames) + little<std::uint32_t>(0));
            [[fallthrough]];
        default: add("fmt ", waveFormat(layout));
    }
    for (const auto& [id, bytes] : before) add(id, bytes);
    switch (container) {
        case Container::Aiff:
        case Container::Aifc: add("SSND", std::string(8, '\0') + data); break;
        case Container::Caf: add("data", std::string(4, '\0') + data); break;
        default: add("data", data);
    }
    for (const auto& [id, bytes] : after) add(id, bytes);

    switch (container) {
        case Container::Aiff: return "FORM" + big<std::uint32_t>(4 + body.size()) + "AIFF" + body;
        case Container::Aifc: return "FORM" + big<std::uint32_t>(4 + body.size()) + "AIFC" + body;
        case Container::Caf: return "caff" + big<std::uint16_t>(1) + big<std::uint16_t>(0) + body;
        case Container::Wave64:
            return "riff" + std::string("\x2E\x91\xCF\x11\xA5\xD6\x28\xDB\x04\xC1\x00\x00", 12) +
                   little<std::uint64_t>(40 + body.size()) + waveId("wave") + body;
        case Container::Rf64: {
            std::string file = "RF64" + little<std::uint32_t>(0xFFFFFFFF) + "WAVE" + body;
            file.replace(20, 8, little<std::uint64_t>(file.size() - 8));
            return file;
        }
        default: return "RIFF" + little<std::uint32_t>(4 + body.size()) + "WAVE" + body;
    }
}

std::string samplerChunk(int root, double sharp, std::uint32_t loopStart, std::uint32_t lastLoopFrame) {
    const auto number = little<std::uint32_t>;
    return number(0) + number(0) + number(0) + number(root) + number(static_cast<std::uint32_t>(sharp * 0x1p32)) +
           number(0) + number(0) + number(1) + number(0) +  // one loop
           number(0) + number(0) + number(loopStart) + number(lastLoopFrame) + number(0) + number(0);
}

std::string tempoChunk(float tempo, std::uint32_t flags, int root) {
    return little(flags) + little<std::uint16_t>(root) + std::string(14, '\0') + little(tempo);
}
