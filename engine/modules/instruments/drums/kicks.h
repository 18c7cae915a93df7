// The two kick drums.
#pragma once

#include "engine/dsp/SoftKneeClipper.h"
#include "engine/modules/instruments/drums/DrumLadderFilter.h"
#include "engine/modules/instruments/drums/drumBlocks.h"
#include "engine/modules/instruments/drums/drumParameters.h"

namespace Zov::N4 {

// How a kick's pitch falls: by a power of the way that is left.
struct KickSweep {
    KickSweep() = default;
    KickSweep(float speed, float tweak, const DrumStart& start);
    float next(float excess) const {  // Hz above the target
        return excess > 0 ? std::max(excess - fastPower(excess, exponent) * share, 0.0f) : 0;
    }
    float exponent = 1, share = 0;
};

// `K`: a swept sine with two harmonics, rumble and distortion.
class Kick {
public:
    void start(const DrumValues& values, const DrumStart& start);
    void render(Lanes* out, int frames);
    DrumAmplitude amplitude;

private:
    float distort(float x) const;

    KickSweep sweep_;
    float target_ = 0, excess_ = 0;  // Hz
    float inverseRate_ = 0;
    FixedPhases phases_{};  // of the fundamental and the two harmonics
    Lanes harmonicLevels_{};
    float harmonicDecay_ = 0;
    bool harmonicsTrack_ = false;

    NoiseReader noise_;
    float rumble_ = 0, rumbleDecay_ = 0;
    FadeIn rumbleFade_;
    float distortion_ = 0, distortionDecay_ = 0;
    bool isSymmetric_ = false;

    float level_ = 0, attack_ = 0, punch_ = 0;
    FadeIn weighting_;  // how far attack and punch count
};

// `MK9`: a swept sine mixed with a clipped triangle, a burst of noise and a pulse.
class NineKick {
public:
    void start(const DrumValues& values, const DrumStart& start);
    void glideTo(float pitch, float share);  // ratio; of the way in each frame
    void render(Lanes* out, int frames);
    DrumAmplitude amplitude;

private:
    enum Voicing { OldEight, Eight, Nine };

    float eightAttack(float way) const;
    float oscillate();
    float strike();

    Voicing voicing_ = Nine;
    KickSweep sweep_;
    float baseFrequency_ = 0, target_ = 0, glideTarget_ = 0, frequency_ = 0;  // Hz
    float glideShare_ = 1, inverseRate_ = 0;
    int frame_ = 0;  // until the attack is over
    float attackFrames_ = 0, attackHeight_ = 0;

    FixedPhase phase_ = 0, trianglePhase_ = 0;
    float normaliser_ = 1;
    bool isFirstSwing_ = false, hasSettled_ = false;  // settled: it has been below 60 Hz
    SoftKneeClipper saturation_, postClipper_;
    float alpha_ = 0, alphaDecay_ = 0;  // share of the triangle

    const DrumWaves::Wave* noise_ = nullptr;
    WaveCursor noiseCursor_;
    DrumLadderFilter noiseFilter_;
    float noiseStep_ = 0, noiseLevel_ = 0, noiseEnvelope_ = 0, noiseDecay_ = 0;
    float pulse_ = 0, pulseDecay_ = 0;

    float body_ = 0, mid_ = 0, high_ = 0, highBoost_ = 0, gain_ = 0;
};

}  // namespace Zov::N4
