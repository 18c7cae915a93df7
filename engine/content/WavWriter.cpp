#include "engine/content/WavWriter.h"

#include <algorithm>
#include <vector>

#include "framework/realtime.h"

namespace Zov::N4 {
namespace {

void putLittleEndian(std::uint32_t value, int count, unsigned char* out) {
    for (int i = 0; i < count; ++i) out[i] = static_cast<unsigned char>(value >> (8 * i));
}

}  // namespace

bool WavWriter::writeFrames24(const float* samples, std::int64_t count) {
    if (!file_ || count < 0 || count * 3 > 0xFFFFFFFFll - 100) return false;
    unsigned char head[8] = {'d', 'a', 't', 'a'};
    putLittleEndian(static_cast<std::uint32_t>(count * 3), 4, head + 4);
    if (!file_->write(head, sizeof head)) return false;

    std::vector<unsigned char> bytes(count * 3 + count % 2);
    float before = 0;
    for (std::int64_t i = 0; i < count; ++i) {
        const float noise = engineRand() / 32767.f;
        const float value = samples[i] * 8388608 + noise - before;
        before = noise;
        // Towards 0, and negative values one step further down; what isn't a number is silent.
        const int step = value >= 0  ? static_cast<int>(std::min(value, 8388607.f))
                         : value < 0 ? static_cast<int>(std::max(value, -8388607.f)) - 1
                                     : 0;
        putLittleEndian(static_cast<std::uint32_t>(step), 3, &bytes[i * 3]);
    }
    return file_->write(bytes.data(), static_cast<std::int64_t>(bytes.size()));
}

bool WavWriter::finish() {
    if (!file_) return false;
    unsigned char size[4];
    putLittleEndian(static_cast<std::uint32_t>(file_->position() - 8), 4, size);
    const bool written = file_->seek(4) && file_->write(size, sizeof size);
    file_.reset();
    return written;
}

}  // namespace Zov::N4
