// Where the parts of a patch send their sound: the main outputs and the auxiliary stereo pairs that the host connects.
#pragma once

#include <array>
#include <vector>

#include "engine/core/SurroundChannel.h"
#include "framework/realtime.h"

namespace Zov::N4 {

class OutputBuses {
public:
    static constexpr int busCount = 32;
    using Channels = std::array<float*, SurroundChannel::Count>;  // in the engine's order, none of them null

    void prepare(int maxBlockSize);
    // Host channels count from 0: the main ones, then two for each auxiliary output. Any thread.
    void connect(int hostChannel, bool connected, int mainChannels);

    // Audio thread. Channels that the host doesn't have lead to buffers that nobody hears.
    void beginBlock(float* const* out, int mainChannels, int totalChannels, int offset);
    float* const* main() const { return buses_[0].data(); }
    // Bus 0 is the main one; so is every bus that isn't connected.
    float* const* select(int bus, int channels);

private:
    std::vector<float> unheard_;
    int maxBlockSize_ = 0;
    bool dirty_ = false;  // somebody may have written to the unheard buffers
    std::array<Channels, busCount> buses_{};
    std::array<Relaxed<bool>, busCount> connected_{};
    std::array<bool, busCount> present_{};
};

}  // namespace Zov::N4
