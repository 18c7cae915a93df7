// What a patch tells all its parts at once: data key `N4ps`.
#pragma once

#include <cstdint>

namespace Zov::N4 {

struct PatchModulationRow {
    std::int32_t source, modifier, destination, operatorCode;
    float amount, depth;  // as ModMatrix keeps them
};

struct PatchState {
    float knobs[6];           // 0..1
    std::int32_t knobStamp;   // changes when a knob does
    std::int32_t keyswitch;   // negative: none
    float sendsOn, outputOn;  // on from 0.5
    std::int32_t spare;
    float mainGain, sendGain;  // applied by every part's output block
    PatchModulationRow rows[2];
    std::int32_t monoOverride;   // 0 the part decides, 1 poly, 2 mono
    std::int32_t glideOverride;  // 0 the part decides, else its glide mode + 1
    float glideTimeScale;
    float panOffset;  // -0.5..0.5
};
static_assert(sizeof(PatchState) == 116);

}  // namespace Zov::N4
