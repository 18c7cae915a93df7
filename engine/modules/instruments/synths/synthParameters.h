// The parameters of N4Synth and its instruments.
#pragma once

#include <array>

#include "engine/core/ModMatrix.h"
#include "engine/core/ModulatorParams.h"
#include "framework/kxDSP.h"

namespace Zov::N4 {

namespace SynthParameter {
constexpr int envelopeCount = 22;  // in the order of EnvelopeParams::Setting
// clang-format off
enum : int {
    Detune, Shape, Sub,
    MidiMute, KeyLow, KeyLowFade, KeyHigh, KeyHighFade, VelLow, VelLowFade, VelHigh, VelHighFade,
    Mono, MonoMode, Legato, KeyPoly, MaxPoly, Priority, UnisonVoices, UnisonDetune, UnisonPan, DelaySync, Delay,
    Octave, Semitones, Cents, PitchKeytrack, PitchBend, GlideMode, GlideTime,
    FilterMode, Cutoff, Resonance, FilterKeytrack, FilterRootKey, FilterVelSens, FilterEnvDepth, FilterEnvInvert,
    FiltEnvOn, FilterEnvelope,
    Level = FilterEnvelope + envelopeCount, Pan, AmpEnvelope,
    Redamper = AmpEnvelope + envelopeCount, Overlap, OneShot, OneShotAbove,
    Lfo3, Lfo4 = Lfo3 + ModulatorParams::parameterCount,
    Matrix = Lfo4 + ModulatorParams::parameterCount,
    ShownCount = Matrix + ModMatrix::rowCount * ModMatrix::fieldCount,
    Mod3Name = ShownCount, Mod3Data, Mod4Name, Mod4Data, FiltEnvName, AmpEnvName,
    OwnSlot,  // the instrument's
    Count
};
// clang-format on
static_assert(ShownCount == 189 && Count == 196);
}  // namespace SynthParameter

// The matrix's destinations end with one that both instruments add.
constexpr int detuneDestination = ModDestination::Count, synthDestinationCount = detuneDestination + 1;

using SynthTable = std::array<ParameterRecord, SynthParameter::Count>;
SynthTable synthTable(const char* ownSlotKey, int ownSlotFlags);

// Times and rates that follow the tempo, and the amounts and depths of the matrix, read in a unit that depends on
// another value. This is their record as it applies now, and null for all others.
const ParameterRecord* switchedSynthRecord(int index, kxDSP& synth);

}  // namespace Zov::N4
