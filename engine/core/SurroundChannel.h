// The engine's channels, and what it knows about how many of them are in use.
#pragma once

#include <array>

#include "framework/interfaces.h"

namespace Zov::N4 {

// Order of the engine's channels.
namespace SurroundChannel {
enum : int { Left, Right, SideLeft, SideRight, Centre, LowFrequency, ExtraLeft, ExtraRight, Count };
}

// Which host channel each engine channel is for a stem of 0..8 host channels: -2 is silence, -1 ends the list.
extern const std::array<std::array<int, SurroundChannel::Count + 1>, SurroundChannel::Count + 1> stemLayouts;

// The width bits of a flags word (zovPlugin::ProcessFlags).
constexpr int widthBits = zovPlugin::ProcessFlags::SurroundSides | zovPlugin::ProcessFlags::Centre |
                          zovPlugin::ProcessFlags::LowFrequency | zovPlugin::ProcessFlags::ExtraSides;
int channelWidth(int flags);  // 2, 4, 5, 6 or 8
int widthFlags(int channels);

}  // namespace Zov::N4
