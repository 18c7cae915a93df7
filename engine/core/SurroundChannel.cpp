#include "engine/core/SurroundChannel.h"

namespace Zov::N4 {

using namespace zovPlugin;

const std::array<std::array<int, SurroundChannel::Count + 1>, SurroundChannel::Count + 1> stemLayouts = {{
    {-1},
    {0, -1},
    {0, 1, -1},
    {0, 2, -2, -2, 1, -1},
    {0, 1, 2, 3, -1},
    {0, 2, 3, 4, 1, -1},
    {0, 2, 3, 4, 1, 5, -1},
    {0, 4, 5, 6, 2, -2, 1, 3, -1},
    {0, 4, 5, 6, 2, 7, 1, 3, -1},
}};

int channelWidth(int flags) {
    if (flags & ProcessFlags::ExtraSides) return 8;
    if (flags & ProcessFlags::LowFrequency) return 6;
    if (flags & ProcessFlags::Centre) return 5;
    return flags & ProcessFlags::SurroundSides ? 4 : 2;
}

int widthFlags(int channels) {
    if (channels <= 2) return 0;
    if (channels <= 4) return ProcessFlags::SurroundSides;
    if (channels == 5) return ProcessFlags::SurroundSides | ProcessFlags::Centre;
    return channels == 6 ? widthBits & ~ProcessFlags::ExtraSides : widthBits;
}

}  // namespace Zov::N4
