// ElectricPianoModel's parameters.
#pragma once

#include <array>

namespace Zov::N4::Piano {

// clang-format off
enum Parameter : int {
    PickupOn, PickupType, PickupHeight, PickupDistance, PickupKeytrack, VeloToLevel, VeloToCharacter,
    Decay, DecayKeytrack, Attack, AttackMode, AttackVelo, Release,
    BellOn, BellMix, BellPUMix, BellKeytrack, BellDecay, BellTune, BellKey2Tune,
    NoiseOn, NoiseMix, NoiseDecay, NoiseFreq, NoiseRand, NoiseFreqKeytrack, NoiseAttack,
    TremoloOn, TremoloDepth, TremoloSync, TremoloRate, TremoloMode,
    Polyphony, ParameterCount
};
// clang-format on

// What the voices read. Most values count only when a note starts, and are read as they are stored.
struct Settings {
    std::array<float, ParameterCount> values{};
    float sampleRate = 44100;
    float bellInterval = 0;                                           // semitones
    float peakDecay = 0, release = 0, bellDecay = 0, noiseDecay = 0;  // factors each frame
    float noiseGain = 0;
    float bend = 1;  // factor of the pitch
};

}  // namespace Zov::N4::Piano
