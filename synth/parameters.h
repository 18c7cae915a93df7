// Every parameter of the instrument: one numbering for the host, presets, editor and engine.
#pragma once

#include <vector>

#include "framework/kxDSP.h"

namespace Zov::Spectral {

constexpr int slotCount = 10;
constexpr int slotStride = 11;  // parameters of one shaper slot that stand together
constexpr int macroCount = 13;
constexpr int mostVoices = 16;

// Presets, sessions and controller assignments store these numbers: never reorder them.
enum Parameter : int {
    // The root's own and those of the effects group (4..11).
    MasterTune,
    ModRate,
    ModMix,
    ModDepth,
    MasterVolume,
    MasterWidth,
    DistOn,
    ModOn,
    ModType,
    DelayOn,
    ReverbOn,
    MuteFX,
    DistMode,
    DistDrive,
    DistHighCut,
    DistMix,
    DelayStereo,
    DelaySync,
    DelayTime,
    DelayFeedback,
    DelayLowCut,
    DelayHighCut,
    DelayMix,
    ReverbMode,
    ReverbTime,
    ReverbMix,
    ReverbHighCut,
    // The synth part's, from here on.
    Polyphony,
    NumSine,
    GlideTime,
    BendRange,
    FreqDistType,
    FreqDistDepth,
    FreqDistStart,
    FreqDistModSrc1,
    FreqDistModSrc2,
    FreqDistModSrc3,
    FreqDistModDepth1,
    FreqDistModDepth2,
    FreqDistModDepth3,
    FreqModDepth,
    FreqModSpeed,
    FreqModStart,
    PitchModSrc1,
    PitchModSrc2,
    PitchModDepth1,
    PitchModDepth2,
    Velo2Attack1,
    Velo2Attack2,
    Velo2Attack3,
    Env1Attack,
    Env1Hold,
    Env1Decay,
    Env1Sustain,
    Env1Release,
    Env2Attack,
    Env2Hold,
    Env2Decay,
    Env2Sustain,
    Env2Release,
    Env3Attack,
    Env3Hold,
    Env3Decay,
    Env3Sustain,
    Env3Release,
    Env4StartLevel,
    Env4AttackTime,
    Env4Slope1,
    Env4Slope2,
    ModLfoMode,
    ModLfoSync,
    ModLfoRate,
    ModLfoFade,
    ModLfo2Mode,
    ModLfo2Sync,
    ModLfo2Rate,
    ModLfo2Fade,
    ModLfo3Mode,
    ModLfo3Sync,
    ModLfo3Rate,
    ModLfo3Fade,
    EasySpectralStyle,
    EasyComplexity,
    EasyTone,
    EasyEmphasis,
    EasyContour,
    EasyPunch,
    EasyLength,
    EasyTime,
    EasyModulation,
    EasySpeed,
    EasyGain,
    EasyWave2Morph,
    EasyUserAssign,
    RealNoiseDepth,
    RealNoiseDamping,
    RealNoiseLevel,
    Shaper1Main,
    Shaper1On = Shaper1Main + slotCount * slotStride,
    MorphStatePath = Shaper1On + slotCount,
    MorphStateX,
    MorphStateY,
    AutoMorphOn,
    AutoMorphMode,
    AutoMorphSpeed,
    AutoMorphSync,
    SubOsc1Level,
    SubOsc2Level,
    PartialSync,
    UnsyncDepth,
    OctaveShift,
    ModWheelToMorph,
    RealNoiseXMod,
    RealNoiseThreshhold,
    RealNoiseLowCut,
    RealNoiseEnvSrc,
    RealNoiseLFOSrc,
    RealNoiseCtrlSrc,
    RealNoiseEnvDepth,
    RealNoiseLFODepth,
    RealNoiseCtrlDepth,
    FreqEnvDest,
    FreqLFODest,
    FreqCtrlDest,
    FreqDistRand,
    Tuning,
    WaveSubType,
    DoubleWaveDepth,
    DoubleWaveMorph,
    // Presets store these in their state block only.
    DoubleWaveVoiceMode,
    DoubleWaveMode,
    DoubleWaveAlgo,
    DoubleWaveFundManual,
    DoubleWaveFund,
    DoubleWaveSmooth,
    DoubleWaveWidth,
    MorphEditGrid,
    AutoMorphRetrigger,
    MorphSpectralStyleOn,
    MorphWave2MorphOn = MorphSpectralStyleOn + 11,
    MorphUserAssignOn,
    MorphDistMixOn,
    MorphModMixOn,
    MorphDelayMixOn,
    MorphReverbMixOn,
    MorphWidthOn,
    MorphMasterVolOn,
    Eco,
    DoubleWaveLevel1,
    DoubleWaveShift1,
    DoubleWaveSpeed1,
    DoubleWaveAcceleration1,
    DoubleWaveStartPos1,
    DoubleWaveEndPos1,
    DoubleWaveLevel2,
    DoubleWaveShift2,
    DoubleWaveSpeed2,
    DoubleWaveAcceleration2,
    DoubleWaveStartPos2,
    DoubleWaveEndPos2,
    Wave2ModSrc1,
    Wave2ModDst1 = Wave2ModSrc1 + 4,
    Wave2ModDepth1 = Wave2ModDst1 + 4,
    AutoMorphTimeMode = Wave2ModDepth1 + 4,
    MorphSpectralStyle,
    ParameterCount = MorphSpectralStyle + macroCount,
};

constexpr int firstSynthParameter = Polyphony;
constexpr int synthParameterCount = ParameterCount - firstSynthParameter;
constexpr int presetParameterCount = DoubleWaveMorph + 1;

static_assert(MasterVolume == 4 && DistMix == 15 && DelayMix == 22 && ReverbMix == 25 && Polyphony == 27 &&
              FreqDistDepth == 32 && Env1Attack == 50 && Env4StartLevel == 65 && EasySpectralStyle == 81 &&
              RealNoiseLevel == 96 && MorphStatePath == 217 && ModWheelToMorph == 229 && DoubleWaveMorph == 246 &&
              MorphEditGrid == 254 && MorphMasterVolOn == 274 && AutoMorphTimeMode == 300 && ParameterCount == 314);

// Offsets from the first parameter of a shaper slot.
enum SlotParameter : int { Main, Adjust1, ModSrc1 = 5, ModDepth1 = 8 };
constexpr int slotParameter(int slot, int offset) {
    return Shaper1Main + slot * slotStride + offset;
}

// Of a parameter or a data key, whether it is one of `count` in a row.
constexpr bool within(int index, int first, int count) {
    return index >= first && index < first + count;
}

constexpr bool isMacroOffset(int parameter) {
    return parameter >= EasySpectralStyle && parameter <= EasyUserAssign;
}
constexpr bool drivesMorph(int parameter) {
    return parameter >= MorphStatePath && parameter <= AutoMorphSync;
}

// The records in order, as a new instance starts with them. Whoever changes a label or a type does so in a copy of its
// own.
const std::vector<ParameterRecord>& parameterRecords();

// Value lists that the engine reads by position.
constexpr float noteLengths[] = {
    8, 6,     5,        4,    3.5f,   3,        2.5f,  2,       1.5f,     4.0f / 3,
    1, 0.75f, 2.0f / 3, 0.5f, 0.375f, 1.0f / 3, 0.25f, 0.1875f, 1.0f / 6, 0.125f};  // quarter notes
constexpr float morphPathLengths[] = {64, 32, 16, 8, 4, 2, 1, 0.5f};                // quarter notes

extern const kxParameterType& lfoRateFree;
extern const kxParameterType& lfoRateSynced;
extern const kxParameterType& morphSpeedFree;
extern const kxParameterType& morphSpeedSynced;

}  // namespace Zov::Spectral
