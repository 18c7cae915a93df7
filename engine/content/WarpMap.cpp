#include "engine/content/WarpMap.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Zov::N4 {

std::unique_ptr<WarpMap> WarpMap::parse(const void* data, std::size_t length, float defaultValue) {
    auto map = std::make_unique<WarpMap>(defaultValue);
    if (!data || length == 0) return map;
    if (length % sizeof(Entry) != 0 || length > 8000) return nullptr;

    std::vector<Entry>& entries = map->entries;
    entries.resize(length / sizeof(Entry));
    std::memcpy(entries.data(), data, length);
    const auto count = static_cast<std::int32_t>(entries.size());
    if (entries[0].frame != count) {
        auto* bytes = reinterpret_cast<char*>(entries.data());
        for (std::size_t word = 0; word < length; word += 4) std::reverse(bytes + word, bytes + word + 4);
        if (entries[0].frame != count) return nullptr;
    }
    if (!std::ranges::all_of(entries, [](const Entry& entry) { return std::isfinite(entry.value); })) return nullptr;
    return map;
}

float WarpMapCursor::map(const WarpMap& curve, double frame) {
    const auto& entries = curve.entries;
    const int last = static_cast<int>(entries.size()) - 1;
    const auto start = [&](int i) { return i == 0 ? 0 : entries[i].frame; };
    frame = std::max(frame, 0.0);
    index_ = std::min(index_, last);  // the curve may be another one than before
    while (index_ > 0 && frame < start(index_)) --index_;
    while (index_ < last && frame > start(index_ + 1)) ++index_;

    const float value = entries[index_].value;
    const int distance = index_ < last ? entries[index_ + 1].frame - start(index_) : 0;
    if (distance <= 0) return value;
    return value + static_cast<float>(frame - start(index_)) / distance * (entries[index_ + 1].value - value);
}

}  // namespace Zov::N4
