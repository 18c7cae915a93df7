// The host's audio input of the running block, as modules read it.
#pragma once

#include <array>

namespace Zov::N4 {

// Order of the engine's channels.
namespace SurroundChannel {
enum : int { Left, Right, SideLeft, SideRight, Centre, LowFrequency, ExtraLeft, ExtraRight, Count };
}

// Which host channel each engine channel is for a stem of 0..8 host channels: -2 is silence, -1 ends the list.
extern const std::array<std::array<int, SurroundChannel::Count + 1>, SurroundChannel::Count + 1> stemLayouts;

// Lives as long as the instance; filled on the audio thread before each block.
struct HostInputBlock {
    int layout = 0;                                               // host channels of the stem, 0 for none
    int channelCount = 0;                                         // engine channels in `channels`
    std::array<const float*, 8> hostChannels{};                   // in the host's order
    const float* silence = nullptr;                               // as long as the largest block
    std::array<const float*, SurroundChannel::Count> channels{};  // in the engine's order, none of them null
};

}  // namespace Zov::N4
