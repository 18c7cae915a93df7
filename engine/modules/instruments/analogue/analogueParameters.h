// AnaloguePoly's parameters, and what its eight macros make of them.
#pragma once

#include <array>
#include <span>

#include "framework/kxDSP.h"

namespace Zov::N4::Analogue {

// clang-format off
enum Parameter : int {
    Complexity, Tone, Punch, Length, Fatness, Contour, Modulation, Emphasis,
    Polyphony, Doubling, DoublingDetune, GlideTime,
    Osc1Range, Osc1Fine, Osc1Shape, Osc1EnvShape, Osc1Quad, Osc1QuadDetune,
    Osc2Range, Osc2Fine, Osc2Shape, Osc2EnvShape, Osc2Quad, Osc2QuadDetune, Osc2Sync, Osc2Phase,
    MixOsc1, MixOsc2, MixRing, MixDrive,
    LpfCutoff, LpfReso, LpfSlope, LpfDrive, LpfEnv, LpfKey,
    Env1Att, Env1Dec, Env1Sus, Env1Rel, Env2Att, Env2Dec, Env2Sus, Env2Rel,
    Env3StartLevel, Env3AttackTime, Env3Slope1, Env3Slope2, Env3Dest,
    Lfo1Dest, Lfo1Depth, Mod1Source, Mod1Depth, Mod1Dest, Mod2Depth, Mod2Dest, Lfo1DepthFade, Lfo2DepthFade,
    Lfo1Mode, Lfo2Mode, Lfo1Rate, Lfo2Rate,
    AmpShape, AmpLevel, Width, Velo2Amp, Velo2Hpf, Velo2Lpf,
    ParameterCount
};
// clang-format on

using Values = std::array<float, ParameterCount>;

extern const ParameterRecord parameters[ParameterCount];

inline int stepIn(const Values& values, int index) {
    return parameters[index].type->stepOf(values[index]);
}
float lfoNoteLength(float rate);  // in quarter notes

// The record with the unit that applies now; for the fine tunings and the LFO rates it depends on another value.
const ParameterRecord* shownRecord(int index, kxDSP& module);

// A macro never changes a stored value, only the one that sounds.
Values effectiveValues(const Values& stored);

// The parameters that sound or read differently when this one is set.
std::span<const Parameter> dependentsOf(int index, bool valueChanged);

}  // namespace Zov::N4::Analogue
