#include "engine/modules/instruments/drums/kicks.h"

namespace Zov::N4 {
namespace {

constexpr float settledBelow = 60;  // Hz

// A sweep's level at a frequency: `high` from 750 Hz on, `mid` between 100 and 750 Hz, 1 where it settles.
float levelAt(float hertz, float high, float mid) {
    const float highShare = std::clamp(hertz * (1 / 375.0f) - 1, 0.0f, 1.0f);
    const float inBand = std::clamp(std::min((hertz - settledBelow) * 0.025f, 3 - hertz * (1 / 375.0f)), 0.0f, 1.0f);
    return (1 + highShare * (high - 1)) * (1 + inBand * inBand * (mid - 1));
}

float cubed(float x) {
    return x * x * x;
}

}  // namespace

KickSweep::KickSweep(float speed, float tweak, const DrumStart& start) : exponent(tweak * tweak + 1) {
    const float slowness = 1 - (1 - 0.42f * speed) * (1 - 0.42f * speed);
    share = -std::expm1(-std::exp(8.16f - slowness * ((exponent - 1) * 0.7f + 1) * 9.21f) / start.sampleRate);
}

void Kick::start(const DrumValues& values, const DrumStart& start) {
    using namespace KickValue;
    amplitude.start(0.5f * values[Hold], start.decaying(4.95f - 4.4f * values[Decay]), start.sampleRate);
    sweep_ = KickSweep(values[PitchSpeed], values[PitchSpeedTweak], start);
    target_ = start.pitch * values.real(Freq);
    excess_ = values.real(StartFreq) - target_;
    inverseRate_ = 1 / start.sampleRate;
    phases_ = toPhases(lanes(0.5f + 0.25f * values[Click]));
    harmonicLevels_ = Lanes{0, values.squared(Harm), values.squared(Harm05)};
    harmonicDecay_ = start.decaying(4.4f - 3.85f * values[HarmDecay]);
    harmonicsTrack_ = values.on(HarmTrack);

    noise_.start(start);
    rumble_ = 1.8f * values[Rumble];
    rumbleDecay_ = std::exp(-3.7660515f * inverseRate_);
    rumbleFade_ = {start.rampStep(0.1f * values[RumbleFadeIn]), values[RumbleFadeIn] == 0 ? 1.0f : 0.0f};
    distortion_ = 0.9f * values[Dist];
    distortionDecay_ = std::exp(-0.8073704f * inverseRate_);
    isSymmetric_ = values.on(DistType);

    level_ = values.squared(Level);
    attack_ = values.squared(Attack);
    punch_ = values.squared(Punch);
    weighting_ = {start.rampStep(0.05f * values[StartDec])};
}

inline float Kick::distort(float x) const {
    if (isSymmetric_) return driveShape(lanes(x), distortion_)[0];
    const float amount = distortion_ * distortion_, below = std::min(1.5f * x, 0.0f);
    return std::clamp((1 + amount) * x + (4.708f * below * below - 1.177f) * amount * (1 / 1.5f), -1.0f, 1.0f);
}

void Kick::render(Lanes* __restrict out, int frames) {
    for (int i = 0; i < frames; ++i) {
        excess_ = sweep_.next(excess_);
        const float hertz = target_ + excess_;
        const float noise = noise_.next(hertz);
        if (hertz < 1.5f * target_) {
            distortion_ *= distortionDecay_;
            rumble_ *= rumbleDecay_;
        }
        const float rumble = rumble_ * std::min(0.007f * hertz + 0.3f, 1.0f) * rumbleFade_.level;
        rumbleFade_.next();

        const Lanes waves = drumWave(phases_);
        const float harmonicBase = harmonicsTrack_ ? hertz : target_;
        phases_ += toPhases(Lanes{(rumble * noise + 1) * hertz, 2 * harmonicBase, 3 * harmonicBase} * inverseRate_);
        const float tone = distort(waves[0]) + sumOfLanes(waves * harmonicLevels_);
        harmonicLevels_ *= harmonicDecay_;

        const float weight = 1 + weighting_.next() * (levelAt(hertz, attack_, punch_) - 1);
        out[i] += amplitude.next() * weight * level_ * tone;
    }
}

void NineKick::start(const DrumValues& values, const DrumStart& start) {
    using namespace NineKickValue;
    amplitude.start(0.5f * values[Hold], start.decaying(4.95f - 4.4f * values[Decay]), start.sampleRate);
    const float mode = values[NineMode];
    voicing_ = mode > 0.5f ? Nine : mode > 0.2f && mode < 0.4f ? Eight : OldEight;
    const bool isNine = voicing_ == Nine;

    body_ = values.squared(BodyLevel);
    mid_ = values.squared(MidLev);
    highBoost_ = values.squared(HiLev);
    high_ = isNine ? highBoost_ : 1;
    gain_ = values.squared(Level) * (1 - 0.4f * attackCurve(values[PostSat]));

    sweep_ = KickSweep(values[PitchSpeed], values[PitchSpeedTweak], start);
    baseFrequency_ = values.real(Freq);
    target_ = glideTarget_ = start.pitch * baseFrequency_;
    glideShare_ = 1;
    frequency_ = values.real(StartFreq);
    inverseRate_ = 1 / start.sampleRate;
    frame_ = 0;
    attackFrames_ = start.sampleRate *
                    std::lerp(0.005f * values[NoiseAtt], 0.25f / frequency_, values.squared(AttackFromStartFreq));
    const float firstFall = frequency_ > target_ ? fastPower(frequency_ - target_, sweep_.exponent) * sweep_.share : 0;
    attackHeight_ = levelAt(std::max(frequency_ - firstFall, baseFrequency_), high_, mid_);

    const float lead = values[StartPhase] * (isNine ? 0.25f : 0.125f);
    phase_ = toPhase(lead + (isNine ? 0.5f : 0.75f));
    trianglePhase_ = toPhase(lead + (isNine ? 0.75f : 0));
    normaliser_ = isNine ? 1 : 1 / drumWave(phase_);
    isFirstSwing_ = !isNine;
    hasSettled_ = false;
    const float sat = values[Sat];
    const float drive = sat >= 0.5f ? 100 * (2 * sat - 1) * (2 * sat - 1) + 3.5f : 10 * sat * sat + 1;
    saturation_ = SoftKneeClipper(values[SatShape], drive, drive);
    const float postDrive = 100 * values.squared(PostSat);
    postClipper_ = SoftKneeClipper(values[PostSatSoft], 1 + postDrive, 1 + postDrive * (1 - values[PostSatUnbalanced]));
    alpha_ = values[Alpha] > 0.5f ? 6 * (values[Alpha] - 0.5f) + 1 : 2 * values[Alpha];
    alphaDecay_ = values[AlphaDec] > 0.99f ? 1 : start.decaying(7 - 7 * values[AlphaDec]);

    noise_ = &start.waves->noiseSets[0].back();
    noiseCursor_.start(*noise_, 0);
    noiseStep_ = 1.2f * start.noiseSpeed();
    noiseFilter_ = DrumLadderFilter(DrumLadderFilter::LowPass12,
                                    DrumLadderFilter::cutoffOf(values[NoiseLP], start.sampleRate), values[NoiseReso]);
    noiseLevel_ = 16 * values.squared(NoiseLev);
    noiseEnvelope_ = 1;
    noiseDecay_ = start.decaying(10 - 4 * values[NoiseDec]);
    pulse_ = isNine ? 8 * values.squared(PulseLev) : 0;
    pulseDecay_ = start.decaying(12 - 9.6f * values[PulseDec]);
}

void NineKick::glideTo(float pitch, float share) {
    glideTarget_ = pitch * baseFrequency_;
    glideShare_ = share;
}

// The eights rise to the height at which their oscillator takes over.
float NineKick::eightAttack(float way) const {
    const float left = 1 - way;
    return attackHeight_ * (voicing_ == Eight ? 1 - left * cubed(left) : 1 - (cubed(left) + left * left) / 2);
}

inline float NineKick::oscillate() {
    const float sine = drumWave(phase_), triangle = 1 - 2 * std::abs(bipolarRamp(trianglePhase_));
    const FixedPhase step = toPhase(frequency_ * inverseRate_);
    phase_ += step;
    trianglePhase_ += step;

    // Until it first crosses zero, an eight's wave is bent so that it starts where the attack ended.
    isFirstSwing_ = isFirstSwing_ && sine >= 0;
    const float triangleShare = isFirstSwing_ ? 1 - normaliser_ * sine : 1;
    const float wave = isFirstSwing_ ? (normaliser_ * normaliser_ * sine + triangleShare) * sine : sine;
    return wave + (saturation_(triangle) - sine) * std::exchange(alpha_, alpha_ * alphaDecay_) * triangleShare;
}

inline float NineKick::strike() {
    const Lanes noise = noiseCursor_.stereo(*noise_);
    noiseCursor_.advance(noiseStep_);
    return noiseFilter_.next(noiseLevel_ * noise + pulse_)[0] * noiseEnvelope_;
}

void NineKick::render(Lanes* __restrict out, int frames) {
    for (int i = 0; i < frames; ++i) {
        target_ += (glideTarget_ - target_) * glideShare_;
        const bool attacks = static_cast<float>(frame_ + 1) < attackFrames_;
        const float way = attacks ? static_cast<float>(++frame_) / attackFrames_ : 1;
        if (attacks) {
            noiseEnvelope_ = way * way;
        } else {
            noiseEnvelope_ = noiseEnvelope_ < 1e-10f ? 0 : noiseEnvelope_ * noiseDecay_;
            pulse_ *= pulseDecay_;
            frequency_ = target_ + sweep_.next(frequency_ - target_);
        }

        float tone;
        if (attacks && voicing_ != Nine) {
            tone = body_ * eightAttack(way);
        } else {
            hasSettled_ = hasSettled_ || frequency_ < settledBelow;
            tone = cubed(way) * body_ * oscillate() * (hasSettled_ ? 1 : levelAt(frequency_, high_, mid_));
            if (noiseEnvelope_ > 0) tone += strike();
        }
        out[i] += amplitude.next() * (1 + highBoost_) * postClipper_(tone) * gain_;
        highBoost_ *= pulseDecay_;
    }
}

}  // namespace Zov::N4
