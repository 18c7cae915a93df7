#include "engine/modules/instruments/bassline/BasslineMKIIVoice.h"

#include "engine/dsp/SoftKneeClipper.h"
#include "engine/dsp/sines.h"

namespace Zov::N4::Bass {
namespace {

constexpr double quiet = 0.01, silent = 0.001;         // of envelope and target together
constexpr SoftKneeClipper saturate(0.2f), clip(0.1f);  // before the filter; in the drive

}  // namespace

BasslineMKIIVoice::BasslineMKIIVoice(float sampleRate)
    : fall_(-std::expm1(-100.12 / sampleRate)),
      pitchDecay_(std::exp(-89.38f / sampleRate)),
      smoothing_(-std::expm1(-48.42422f / sampleRate)) {}

void BasslineMKIIVoice::settle(const MKIISettings& s) {
    gain_ = s.gain * ampVelocity_;
    driveGain_ = s.driveGain;
}

// Out of silence nothing of the last note is left.
void BasslineMKIIVoice::restart(const MKIISettings& s) {
    const bool opposite = s.startPhase == MKIISettings::Opposite;
    for (Oscillator* oscillator : {&main_, &fifth_}) {
        oscillator->phase = opposite ? 0 : 0.5f;
        oscillator->steps.clear();
        if (s.startPhase == MKIISettings::Free) continue;
        oscillator->pastMiddle = opposite;
        oscillator->sub = 0;
    }
    if (s.startPhase != MKIISettings::Free) sinePhases_ = lanes(main_.phase);
    wave_ = offset_ = lastBoosted_ = lastAmplified_ = 0;
    boost_ = {};
    filter_ = {};
    wheel_ = s.wheel;
    inputGain_ = s.inputGain;
    makeUp_ = s.makeUp;
    envelope_ = s.attackLevel;
    settle(s);
}

void BasslineMKIIVoice::startPhrase(int velocity, const MKIISettings& s) {
    if (envelope_ + target_ < silent) restart(s);
    retrigger(velocity, s, false);
    pitch_ = targetPitch_;
}

float BasslineMKIIVoice::cutoffAtRest(const MKIISettings& s) const {
    return cutoffOf(filterVelocity_ * s.cutoffPosition + s.cutoffOffset, s.sampleRate);
}

void BasslineMKIIVoice::retrigger(int velocity, const MKIISettings& s, bool legato) {
    const float strength = velocityCurve(velocity);
    attackLevel_ = s.attackLevel;
    attackRate_ = s.attackLevel > 1 ? -3 * targetPitch_ * (s.attackLevel - 1) : s.attackRate;  // a third of a cycle
    ampVelocity_ = std::lerp(1.0f, strength, s.velocityToAmp);
    target_ = acceleration_ = 1;
    decay_ = s.ampDecay;
    attack_ = 1 - fall_;
    risesFast_ = legato;

    filterVelocity_ = 0.2f + 0.8f * std::lerp(1.0f, static_cast<float>(velocity) / 127, s.velocityToFilter);
    filterFloor_ = cutoffAtRest(s);
    filterEnvelope_ = filterPeak_ = (1 + s.filterAmount) * filterFloor_;
    filterRatio_ = 0;

    boostVelocity_ = std::lerp(1.0f, strength, s.velocityToBoost);
    boostRatio_ = (1 + s.boostRatioAmount) * s.boostRatio;
    boostGain_ = std::min(48.0f, boostVelocity_ * (s.boostGain + s.boostGainAmount));
    pitchEnvelope_ = s.pitchAttack;
}

void BasslineMKIIVoice::release() {
    attack_ = 1 - 8 * fall_;
    decay_ = 1 - fall_;
    acceleration_ = 1 - 0.01 * fall_;
    risesFast_ = false;
}

void BasslineMKIIVoice::stop() {
    attack_ = decay_ = 1 - fall_;
}

inline float BasslineMKIIVoice::oscillate(float increment, const MKIISettings& s) {
    const float fifthIncrement = safeIncrement(1.5f * increment);
    const float change =
        main_.next(increment, s.slope, s.subLevel) + fifth_.next(fifthIncrement, s.slope, 0) * s.fifthLevel;
    wave_ = wave_ * (1 - s.leak) + change;

    sinePhases_ += Lanes{2 * increment, 2 * fifthIncrement, increment, 0};
    sinePhases_ = sinePhases_ > 1 ? sinePhases_ - 2 : sinePhases_;
    if (s.sineLevel == 0) return wave_;
    const Lanes sines = quinticSine(sinePhases_);
    return wave_ * s.squareLevel + (sines[0] + sines[1] * s.fifthLevel + sines[2] * s.subLevel) * s.sineLevel;
}

inline float BasslineMKIIVoice::amplify(float x) {
    attackLevel_ += attackRate_;
    if (attackRate_ != 0 && (attackLevel_ > 1) == (attackRate_ > 0)) {
        attackLevel_ = 1;
        attackRate_ = 0;
    }
    const double goal = target_ * attackLevel_;
    envelope_ = goal + (envelope_ - goal) * (risesFast_ && envelope_ < goal ? 1 - 25 * fall_ : attack_);
    target_ *= decay_;
    decay_ *= acceleration_;
    return x * static_cast<float>(envelope_);
}

// Both kinds also look halfway between two frames, which softens their aliases.
inline float BasslineMKIIVoice::drive(float x, const MKIISettings& s) {
    const float between = 0.5f * (x + lastAmplified_);
    lastAmplified_ = x;
    inputGain_ += (s.inputGain - inputGain_) * smoothing_;
    makeUp_ += (s.makeUp - makeUp_) * smoothing_;
    driveGain_ += (s.driveGain - driveGain_) * s.controlStep;
    const float clipped = clip(inputGain_ * x);
    if (s.clips) return 0.5f * (clip(inputGain_ * between) + clipped) * makeUp_;
    return 0.804f * (2 * std::clamp(driveGain_ * between, -s.clipLevel, s.clipLevel) + between) + 1.2f * clipped;
}

// Answers how many frames it was until the voice fell silent.
int BasslineMKIIVoice::run(float* out, int frames, const MKIISettings& s) {
    const float highestCentre = std::min(20000 / s.sampleRate, 0.45f);
    const float ratioGoal = (1 + s.filterAmount) * cutoffAtRest(s) / filterPeak_;
    for (int i = 0; i < frames; ++i) {
        if (isBelow(quiet)) {
            if (isBelow(silent)) return i;
            attack_ = decay_ = 1 - 2 * fall_;
            risesFast_ = false;
        }
        pitch_ += (targetPitch_ - pitch_) * s.glide;
        pitchEnvelope_ *= pitchDecay_;
        const float increment = safeIncrement((1 + pitchEnvelope_) * s.bend * pitch_);

        boostRatio_ += (s.boostRatio - boostRatio_) * s.filterDecay;
        boostGain_ += (boostVelocity_ * s.boostGain - boostGain_) * s.filterDecay;
        const float boosted =
            boost_.process(oscillate(increment, s), std::min(boostRatio_ * increment, highestCentre), boostGain_);
        const float saturated = 0.5f * (saturate(0.5f * (boosted + lastBoosted_)) + saturate(boosted));
        lastBoosted_ = boosted;

        filterEnvelope_ += (filterFloor_ - filterEnvelope_) * s.filterDecay;
        filterRatio_ += (ratioGoal - filterRatio_) * smoothing_;
        wheel_ += (s.wheel - wheel_) * smoothing_;
        const float filtered = filter_.process(saturated, filterRatio_ * filterEnvelope_ * (1 + wheel_), s.damping);

        // Velocity moves the gain with every note, so it glides frame by frame, however the blocks are cut.
        gain_ += (s.gain * ampVelocity_ - gain_) * s.controlStep;
        out[i] = last_ = gain_ * drive(amplify(filtered), s) + 1e-8f - offset_;
        offset_ += last_ * s.leak;
    }
    return frames;
}

bool BasslineMKIIVoice::render(float* out, int frames, const MKIISettings& s) {
    if (isBelow(silent) && last_ == 0) {
        settle(s);
        return false;
    }
    const auto tail = static_cast<float>(1 - 0.2 * fall_);
    for (int i = run(out, frames, s); i < frames; ++i) out[i] = last_ = std::abs(last_) < 1e-8f ? 0 : last_ * tail;
    return true;
}

}  // namespace Zov::N4::Bass
