// The thirteen macros: one knob that leans on many values at once and leaves them as they were in its middle position.
#pragma once

#include <array>

#include "framework/realtime.h"
#include "synth/parameters.h"
#include "synth/shapers/Shaper.h"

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

// As set, normalised; any thread reads them.
using ParameterValues = std::array<Relaxed<float>, ParameterCount>;

// Reaches the synth parameters 27..246: the values that a preset stores.
constexpr int blendedParameterCount = 220;

// Whether a macro can move the parameter: not another macro, and not what moves the morph.
constexpr bool isBlended(int parameter) {
    return parameter >= firstSynthParameter && parameter < firstSynthParameter + blendedParameterCount &&
           !isMacroOffset(parameter) && !drivesMorph(parameter);
}

struct MacroState {
    std::array<const Shaper*, slotCount> kinds{};  // null: empty
    int userTarget = -1;                           // the parameter that the last macro moves, -1 for none
    bool operator==(const MacroState&) const = default;
};

// Knob and offset fader together; 0.5 is neutral.
float macroValue(const ParameterValues& values, int macro);

// What a stored value becomes under the macros.
float blendedValue(const ParameterValues& values, const MacroState& state, int parameter);

// Factor of the voices' sum before the effects.
float macroGain(const ParameterValues& values);

}  // namespace Zov::Spectral
