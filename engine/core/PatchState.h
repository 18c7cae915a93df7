// What a patch tells all its parts at once, by patchStateChanged(). The audio thread writes it, any thread may read it.
#pragma once

#include <cstdint>

#include "framework/realtime.h"

namespace Zov::N4 {

struct PatchModulationRow {
    Relaxed<std::int32_t> source = 0, modifier = 0, destination = 0, operatorCode = 0;
    Relaxed<float> amount = 0.5f, depth = 0.0f;  // as ModMatrix keeps them
};

struct PatchState {
    Relaxed<float> knobs[6];                         // 0..1
    Relaxed<std::int32_t> knobStamp = 0;             // changes when a knob does
    Relaxed<std::int32_t> keyswitch = -1;            // negative: none
    Relaxed<float> sendsOn = 1.0f, outputOn = 1.0f;  // on from 0.5
    std::int32_t spare = 0;
    Relaxed<float> mainGain = 1.0f, sendGain = 1.0f;  // applied by output blocks, which only FilterGroup has
    PatchModulationRow rows[2];
    Relaxed<std::int32_t> monoOverride = 0;   // 0 the part decides, 1 poly, 2 mono
    Relaxed<std::int32_t> glideOverride = 0;  // 0 the part decides, else its glide mode + 1
    Relaxed<float> glideTimeScale = 1.0f;
    Relaxed<float> panOffset = 0.0f;  // -0.5..0.5
};
static_assert(sizeof(PatchState) == 116);

}  // namespace Zov::N4
