#include "engine/core/OutputBuses.h"

#include <algorithm>

namespace Zov::N4 {

void OutputBuses::prepare(int maxBlockSize) {
    maxBlockSize_ = maxBlockSize;
    unheard_.assign(static_cast<std::size_t>(maxBlockSize) * SurroundChannel::Count, 0.0f);
}

void OutputBuses::connect(int hostChannel, bool connected, int mainChannels) {
    const int bus = hostChannel < mainChannels ? 0 : (hostChannel - mainChannels) / 2 + 1;
    if (bus > 0 && bus < busCount) connected_[bus] = connected;
}

void OutputBuses::beginBlock(float* const* out, int mainChannels, int totalChannels, int offset) {
    if (dirty_) std::fill(unheard_.begin(), unheard_.end(), 0.0f);
    Channels unheard;
    for (int i = 0; i < SurroundChannel::Count; ++i)
        unheard[i] = &unheard_[static_cast<std::size_t>(i) * maxBlockSize_];

    const auto& layout = stemLayouts[std::clamp<int>(mainChannels, 0, SurroundChannel::Count)];
    buses_[0] = unheard;
    for (int i = 0; layout[i] != -1; ++i)
        if (layout[i] >= 0 && out[layout[i]]) buses_[0][i] = out[layout[i]] + offset;
    dirty_ = buses_[0][0] == unheard[0] || buses_[0][1] == unheard[1];  // stereo sound goes there
    for (int bus = 1, host = mainChannels; bus < busCount; ++bus, host += 2) {
        present_[bus] = connected_[bus] && host + 1 < totalChannels && out[host] && out[host + 1];
        if (!present_[bus]) continue;
        buses_[bus] = unheard;
        buses_[bus][0] = out[host] + offset;
        buses_[bus][1] = out[host + 1] + offset;
    }
}

float* const* OutputBuses::select(int bus, int channels) {
    dirty_ = dirty_ || channels > 2;
    return buses_[bus > 0 && bus < busCount && present_[bus] ? bus : 0].data();
}

}  // namespace Zov::N4
