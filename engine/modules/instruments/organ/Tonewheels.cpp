#include "engine/modules/instruments/organ/Tonewheels.h"

#include <cmath>

namespace Zov::N4 {

std::optional<Tonewheels> Tonewheels::read(std::span<const char> bytes) {
    struct {
        std::int32_t unused;
        float logRate;
        std::int32_t spare[2], starts[groupCount], lengths[groupCount];
    } header;
    if (bytes.size() < sizeof header) return {};
    std::memcpy(&header, bytes.data(), sizeof header);

    Tonewheels wheels;
    wheels.sampleRate = 44100 * std::exp(header.logRate);
    if (!std::isfinite(header.logRate) || !std::isfinite(wheels.sampleRate)) return {};
    for (int group = 0; group < groupCount; ++group) {
        const std::int64_t start = header.starts[group], length = header.lengths[group];
        if (start < 0 || length <= 0 || length % octaves != 0 || 2 * (start + length) > std::ssize(bytes)) return {};
        wheels.loops[group] = bytes.subspan(2 * start, 2 * length);
    }
    return wheels;
}

}  // namespace Zov::N4
