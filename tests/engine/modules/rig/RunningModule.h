#pragma once

#include <array>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "framework/kxDSP.h"

using StereoSignal = std::array<std::vector<float>, 2>;

// White noise between -level and level, always the same.
StereoSignal noise(int frames, float level = 0.5f);
StereoSignal impulse(int frames);  // 1 at the start of both channels

// A module by itself, prepared and ready to process.
class RunningModule {
public:
    explicit RunningModule(std::string_view type, float sampleRate = 48000, int maxBlockSize = 512);

    kxDSP& operator*() { return *module; }
    kxDSP* operator->() { return module.get(); }
    void set(std::string_view key, float value);

    // Runs the signal through in blocks of at most `block` frames, or cut as the sizes say, round and round.
    StereoSignal process(StereoSignal signal, int block = 512) { return process(std::move(signal), {&block, 1}); }
    StereoSignal process(StereoSignal signal, std::span<const int> blocks);
    // Silent input for that long; returns what comes out until the module says that it is silent.
    StereoSignal ringOut(int frames);

    kxStreamInfo stream;
    std::unique_ptr<kxDSP> module;
    int flags = 0;  // given to the module and as it left them
};
