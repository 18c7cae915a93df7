// The host's audio input of the running block, as modules read it.
#pragma once

#include <array>

#include "engine/core/SurroundChannel.h"

namespace Zov::N4 {

// Lives as long as the instance; filled on the audio thread before each block.
struct HostInputBlock {
    int layout = 0;                                               // host channels of the stem, 0 for none
    int channelCount = 0;                                         // engine channels in `channels`
    std::array<const float*, 8> hostChannels{};                   // in the host's order
    const float* silence = nullptr;                               // as long as the largest block
    std::array<const float*, SurroundChannel::Count> channels{};  // in the engine's order, none of them null
};

}  // namespace Zov::N4
