// The one voice of BasslineMKII: oscillators, boost, saturation, low-pass, amplifier, drive.
#pragma once

#include "engine/dsp/Lanes.h"
#include "engine/modules/instruments/bassline/Boost.h"
#include "engine/modules/instruments/bassline/bassParts.h"

namespace Zov::N4::Bass {

// What the parameters and controllers come to. Rates, shares and factors are per frame.
struct MKIISettings {
    enum StartPhase : int { Free, Zero, Opposite };

    float sampleRate, controlStep;
    float slope, squareLevel, sineLevel, subLevel, fifthLevel;
    int startPhase;
    float glide, pitchAttack, bend;                           // bend: a factor
    float boostRatio, boostRatioAmount;                       // its centre over the pitch; what the envelope adds to it
    float boostGain, boostGainAmount;                         // dB
    float cutoffPosition, cutoffOffset, filterAmount, wheel;  // see cutoffOf()
    float damping, filterDecay, leak;
    float attackLevel, attackRate;  // from 0 it rises at that rate, from above 1 it falls by the pitch
    double ampDecay;
    float driveGain, clipLevel, inputGain, makeUp;
    bool clips;
    float velocityToAmp, velocityToFilter, velocityToBoost;
    float gain;
};

class BasslineMKIIVoice {
public:
    BasslineMKIIVoice() = default;
    explicit BasslineMKIIVoice(float sampleRate);

    void slideTo(float hertz, const MKIISettings& settings) { targetPitch_ = hertz / settings.sampleRate; }
    // Both after slideTo().
    void startPhrase(int velocity, const MKIISettings& settings);
    void retrigger(int velocity, const MKIISettings& settings, bool legato);
    void release();
    void stop();  // a plainer release, for all notes at once
    void settle(const MKIISettings& settings);

    bool render(float* out, int frames, const MKIISettings& settings);  // fills `out`; false when it is silent

private:
    bool isBelow(double level) const { return attackRate_ == 0 && envelope_ + target_ < level; }
    void restart(const MKIISettings& settings);
    float cutoffAtRest(const MKIISettings& settings) const;
    int run(float* out, int frames, const MKIISettings& settings);
    float oscillate(float increment, const MKIISettings& settings);
    float amplify(float x);
    float drive(float x, const MKIISettings& settings);

    // What the sample rate comes to.
    double fall_ = 0;  // the share that a plain release loses each frame: 100 a second
    float pitchDecay_ = 0, smoothing_ = 0;

    float targetPitch_ = 0, pitch_ = 0, pitchEnvelope_ = 0;  // cycles a frame; what it adds, as a share
    Oscillator main_, fifth_;
    Lanes sinePhases_{};  // -1..1: fundamental, fifth, sub-octave
    float wave_ = 0;

    Boost boost_;
    float boostRatio_ = 1, boostGain_ = 0, boostVelocity_ = 1;
    float lastBoosted_ = 0;

    Filter filter_;
    float filterVelocity_ = 1, filterEnvelope_ = 0, filterFloor_ = 0, filterPeak_ = 1;
    float filterRatio_ = 0, wheel_ = 0;  // the ratio lets a sounding note follow Cutoff and EnvMod

    float attackLevel_ = 1, attackRate_ = 0;
    double envelope_ = 0, target_ = 0;                  // the envelope follows the target, which decays
    double attack_ = 0, decay_ = 0, acceleration_ = 1;  // factors: of the distance, of the target, of decay_
    bool risesFast_ = false;
    float ampVelocity_ = 1;

    float driveGain_ = 1, inputGain_ = 1, makeUp_ = 1, lastAmplified_ = 0;
    float gain_ = 0, offset_ = 0, last_ = 0;
};

}  // namespace Zov::N4::Bass
