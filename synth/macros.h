// The thirteen macros: one knob that leans on many values at once and leaves them as they were in its middle position.
#pragma once

#include <array>

#include "synth/modules/module.h"
#include "synth/parameters.h"

namespace Zov::Spectral {

enum Macro {
    SpectralStyle,
    Complexity,
    Tone,
    Emphasis,
    Contour,
    Punch,
    Length,
    Time,
    Modulation,
    Speed,
    Gain,
    Wave2Morph,
    UserAssign
};

// Reaches the synth parameters 27..246: the values that a preset stores.
constexpr int blendedParameterCount = 220;

struct MacroState {
    std::array<const ModuleKind*, slotCount> kinds{};  // null: empty
    int userTarget = -1;                               // the parameter that the last macro moves, -1 for none
};

// Knob and offset fader together; 0.5 is neutral.
float macroValue(const float* values, int macro);

// What a stored value becomes under the macros.
float blendedValue(const float* values, const MacroState& state, int parameter);

// Factor of the voices' sum before the effects.
float macroGain(const float* values);

}  // namespace Zov::Spectral
