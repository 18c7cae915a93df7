// The drum synthesizer's parameters: sixteen that it shows, then a block for each of its ten sound modules.
#pragma once

#include "framework/kxDSP.h"

namespace Zov::N4 {

namespace DrumParameter {
enum : int {
    Instrument,
    Model,
    Volume,
    Velo,
    Velo2,
    Velo2Target,
    Oneshot,
    GlideTime,
    FirstMacro,
    ShownCount = 16,
    Count = 281
};
// Where the blocks start. Each starts with its module's switch.
inline constexpr int K = 16, MKt = 44, MGn = 79, MKt2 = 109, MGn2 = 144, MSm1 = 174, MSm2 = 193, MSm3 = 212, MRm = 231,
                     MK9 = 253;
inline constexpr int blocks[] = {K, MK9, MKt, MGn, MKt2, MGn2, MSm1, MSm2, MSm3, MRm};
}  // namespace DrumParameter

// Places within the blocks.
// clang-format off
namespace KickValue {
enum : int { On, Level, Hold, Decay, Click, Freq, StartFreq, PitchSpeed, PitchSpeedTweak, Attack, Punch, Rumble, Dist,
             DistType, Harm, HarmTrack, HarmDecay, Harm05 = 23, RumbleFadeIn, StartDec };
}
namespace NineKickValue {
enum : int { On, Level, BodyLevel, Hold, Decay, Freq, PostSatSoft, StartFreq, PitchSpeed, PitchSpeedTweak, HiLev,
             MidLev, Sat, SatShape, NoiseLev, NoiseLP, NoiseReso, PostSat, NoiseDec, NoiseAtt, PulseLev, PulseDec,
             AttackFromStartFreq, StartPhase, Alpha, AlphaDec, NineMode, PostSatUnbalanced };
}
namespace MembraneValue {
enum : int { On, Level, Freq, FreqX10, Decay, Release, Attack, Spike, SpikeDecay, HarmLevel, HarmDamp, HarmHigh,
             HarmWidth, Spectrum, HarmonizeSpeed, Pitch, PitchDecay, FM, FMModFreq, FMModShape, FMDecay,
             FMModPitchTrack, FM2, FM2ToFM1 = FM2 + 5, Dist, DistDecay, Hold };
}
namespace GrainValue {
enum : int { On, Level, Width, Hold, Decay, Release, MidFreq, BandWidth, FilterReso, FilterDecay, FilterEnvDepth,
             GrainSmooth, GrainDecay, GrainSpeed, GrainSpeedVari, GrainSpeedEnvDepth, GrainSpeedDecay, Density,
             DensityEnvDepth, DensityDecay, Tune, AntiBoost, Unused, Spike, SpikeLen, Spektrum, Start, Bandpass,
             TweakVol, GrainMode };
enum : int { Counted, RandomStream, FixedStream };  // of GrainMode
}
namespace CymbalValue {
enum : int { On, Sample, Tune, Level, FadeIn, Spike, SpikeDec, Hold, Decay, HoldDecay, Release, Width, FilterFreq,
             FilterReso, LevelTweak, Clip, ClipLPFreq, ClipLPMode, ClipLPReso };
}
namespace RimValue {
enum : int { On, Freq1, Freq2, Freq3, Att, Lev1, Lev2, Lev3, Dec1, Dec2, Dec3, Clip, LP, LinDec, HP, Noise, FadeIn,
             Flam, Freq05 };
}
// clang-format on

const ParameterRecord* drumParameters();  // all of them; Model with the list of the kicks
const ParameterRecord& drumModelRecord(int category);
const ParameterRecord& tenfoldFrequencyRecord(int block);  // Freq of MKt or MKt2 while its FreqX10 is on

// Reads one block's stored values.
class DrumValues {
public:
    DrumValues(kxDSP& synth, int block) : synth_(synth), block_(block) {}
    float operator[](int place) const { return synth_.getParameter(block_ + place); }
    float squared(int place) const { return (*this)[place] * (*this)[place]; }
    bool on(int place) const { return (*this)[place] > 0.5f; }
    float real(int place) const { return type(place).realValue((*this)[place]); }
    int step(int place) const { return type(place).stepOf((*this)[place]); }

private:
    const kxParameterType& type(int place) const { return *synth_.getParameterInfo(block_ + place)->type; }

    kxDSP& synth_;
    const int block_;
};

}  // namespace Zov::N4
