// Small laws that the modules of this folder have in common.
#pragma once

namespace Zov::N4 {

// A Mix knob, 0..1: both gains are 0.75 in the middle.
inline float dryGain(float mix) {
    return 1 - mix * mix;
}
inline float wetGain(float mix) {
    return 2 * mix - mix * mix;
}

// An LFO's phase, -1..1, `offset` further on. A cycle is 2 long; the offset isn't negative.
inline float shiftedPhase(float phase, float offset) {
    for (phase += offset; phase > 1;) phase -= 2;
    return phase;
}

// For x = -2..2: straight around 0, flat at both ends, where it reaches 4/3.
template <typename Value>
Value cubicSaturation(Value x) {
    return x - x * x * x * (1.0f / 12);
}

// First-order all-passes in a row. `past` holds the last input, then the last output of each stage.
template <int stages, typename Value>
Value allPassChain(Value x, Value coefficient, Value* past) {
#pragma GCC unroll 8
    for (int i = 0; i < stages; ++i) {
        const Value y = (coefficient * past[i + 1] + past[i]) - coefficient * x;
        past[i] = x;
        x = y;
    }
    return past[stages] = x;
}

}  // namespace Zov::N4
