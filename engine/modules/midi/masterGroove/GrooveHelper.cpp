#include "engine/modules/midi/masterGroove/GrooveHelper.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4 {

bool GrooveHelper::update(ImageView record) {
    constexpr std::size_t lengthAt = 53, countAt = 61, gapAt = 72, headSize = 86, windowSize = 43;
    if (record.size() < headSize) return false;
    const auto byteAt = [record](std::size_t at) { return std::to_integer<std::uint32_t>(record[at]); };
    // Numbers have 64 bits, of which a count only needs the lowest 8 and a time the lower 32.
    const bool bigEndian = byteAt(countAt + 7) != 0;
    const auto timeAt = [&](std::size_t at) {
        std::uint32_t ticks = 0;
        for (std::size_t i = 0; i < 4; ++i) ticks |= byteAt(bigEndian ? at + 7 - i : at + i) << 8 * i;
        return static_cast<float>(static_cast<std::int32_t>(ticks) / 960000.0);
    };
    const std::size_t first = headSize + byteAt(gapAt);
    const std::size_t end = first + windowSize * byteAt(bigEndian ? countAt + 7 : countAt);
    if (record.size() < end) return false;

    length = timeAt(lengthAt);
    windows.clear();
    for (std::size_t at = first; at < end; at += windowSize)
        windows.push_back(
            {timeAt(at), timeAt(at + 16), timeAt(at + 8), static_cast<float>(byteAt(at + 32 + bigEndian)) / 127});
    return true;
}

std::optional<GrooveTable> GrooveHelper::offsets() const {
    if (windows.empty() || length <= 0) return {};
    GrooveTable table{};
    for (int step = 0; step < 16; ++step) {
        const float time = std::fmod(0.25f * static_cast<float>(step), length);
        const auto window = std::ranges::find_if(windows, [time](auto& w) { return w.start <= time && time < w.end; });
        if (window != windows.end() && std::abs(window->position - time) < 0.24f) table[step] = window->position - time;
    }
    if (static_cast<float>(windows.size()) / length <= 3)
        for (int step = 1; step < 16; step += 2) table[step] = (table[step - 1] + table[(step + 1) % 16]) / 2;
    return table;
}

}  // namespace Zov::N4
