#include "engine/modules/instruments/drums/NoiseGrains.h"

namespace Zov::N4 {
namespace {

using namespace GrainValue;
using Ladder = DrumLadderFilter;

enum Layout { ResonantLowEdge, ResonantHighEdge, SoftHighEdge, Clap, TwoBandPasses, OneBandPass };
constexpr int sweepFrames = 8;  // between two tunings of the filters

}  // namespace

void GrainEnvelope::start(const DrumValues& values, const DrumStart& start) {
    const int mode = values.step(GrainMode);
    inverseRate_ = 1 / start.sampleRate;
    level_ = 1;
    smoothed_ = clock_ = 0;
    smoothing_ = 1 - start.falling((values[GrainSmooth] < 0.05f ? 9.1f : 8.6f) - 9.21f * 0.6f * values[GrainSmooth]);
    decaySetting_ = values[GrainDecay];
    setDecay();

    isCounted_ = mode == Counted;
    hasReachedLast_ = false;
    grainsToCome_ = static_cast<int>(9 * values[GrainSpeedEnvDepth]);
    decayStep_ = 0.9f * values[GrainSpeedDecay] / static_cast<float>(grainsToCome_ + 2);
    baseRate_ = values.real(GrainSpeed) * inverseRate_;
    rateExcess_ = isCounted_ ? 0 : 100 * values.squared(GrainSpeedEnvDepth);
    rateExcessKept_ = start.gliding(0.7f * values[GrainSpeedDecay] + 0.15f);
    rate_ = baseRate_ * (1 + rateExcess_);
    variation_ = values[GrainSpeedVari];
    random_ = static_cast<std::uint16_t>(mode == RandomStream ? start.random.next() % 10000 : 1234);
}

void GrainEnvelope::setDecay() {
    decay_ = std::exp(-0.3f * std::exp(8 - 8 * decaySetting_) * inverseRate_);
}

void GrainEnvelope::beginGrain() {
    clock_ = 0;
    if (isCounted_) {
        if (grainsToCome_ == 0) {
            rate_ = 0;
            return;
        }
        hasReachedLast_ = --grainsToCome_ == 0;
        decaySetting_ += hasReachedLast_ ? 2 * decayStep_ : decayStep_;
        setDecay();
    }
    random_ = static_cast<std::uint16_t>(random_ * 13709u + 13849u);
    const float chance = static_cast<float>(random_ * 65537u) * 0x1p-31f - 1;
    level_ = 1;
    rate_ = (chance * variation_ + 1) * baseRate_ * (1 + rateExcess_);
}

inline float GrainEnvelope::next() {
    const float value = smoothed_;
    level_ *= decay_;
    smoothed_ += (level_ - smoothed_) * smoothing_;
    if (level_ < 1e-6f) level_ = 0;
    if (smoothed_ < 1e-6f) smoothed_ = 0;
    clock_ += rate_;
    if (clock_ > 1) [[unlikely]]
        beginGrain();
    rateExcess_ *= rateExcessKept_;
    return value;
}

void NoiseGrains::start(const DrumValues& values, const DrumStart& start) {
    amplitude.start(0.5f * values[Hold], start.falling(5.5f - 5.5f * values[Decay]), start.sampleRate);
    releaseFactor = start.falling(4.95f - 3.85f * values[Release]);

    const auto& sets = start.waves->noiseSets;
    const int set = values.step(Spektrum);
    waves_ = sets[set < std::ssize(sets) ? set : 0].data();
    cursor_.start(*waves_, 0.001f * values.real(Start) * start.sampleRate * start.noiseSpeed());
    const float tune = values[Tune] - 0.5f;
    step_ = 1.2f * (1 + tune * (tune > 0 ? 6 : 1.5f)) * start.noiseSpeed();
    density_ = values[Density];
    densityExcess_ = 0.5f * values[DensityEnvDepth];
    densityDecay_ = start.decaying(5.2f - 5.2f * values[DensityDecay]);
    const float width = values[Width];
    const bool isMono = width < 0.01f;  // then the right is the left
    ownShare_ = Lanes{1 + width, isMono ? 1 - width : 1 + width};
    otherShare_ = Lanes{1 - width, isMono ? 1 + width : 1 - width};
    grains_.start(values, start);
    startFilters(values, start);

    // Below its centre Spike is one, above it a fade that lengthens faster at the end.
    const float softness = 2 * values[GrainValue::Spike] - 1, hardness = std::max(-softness, 0.0f);
    fadeIn_ = {start.rampStep(softness <= 0.8f ? 0.04f * softness : 0.5f * (softness - 0.8f) + 0.032f)};
    spike_ = N4::Spike(hardness * hardness * hardness, start.gliding(0.4f * values[SpikeLen] + 0.15f));
    gain_ = spike_.compensation * 0.5f * values.squared(Level) * 4 * values.squared(TweakVol);
    limiterGain_ = 600 - 599 * values[AntiBoost];
}

void NoiseGrains::startFilters(const DrumValues& values, const DrumStart& start) {
    const float mid = 0.6f * values[MidFreq] + 0.3f, band = 0.65f * values[BandWidth] + 0.15f;
    const float upper = std::min(mid + band / 2, 1.0f), lower = std::max(mid - band / 2, 0.0f);
    const float resonance = 0.9f * values[FilterReso];
    filterCount_ = 0;
    const auto add = [&](Ladder::Tap tap, float setting, float ring, float mix = 1) {
        cutoffs_[filterCount_] = Ladder::cutoffOf(setting, start.sampleRate);
        filters_[filterCount_] = Ladder(tap, cutoffs_[filterCount_], ring, mix);
        ++filterCount_;
    };

    const int layout = values.step(Bandpass);
    if (layout == Clap) {
        add(Ladder::LowPass12, 0.6f * values[BandWidth] + 0.3f, 0);
        add(Ladder::BandPass, mid, resonance, 0.975f);
        add(Ladder::HighPass, mid, resonance);
    } else if (layout >= TwoBandPasses) {
        for (int i = layout; i <= OneBandPass; ++i) add(Ladder::BandPass, mid, resonance, values[BandWidth]);
    } else {
        add(layout == SoftHighEdge ? Ladder::LowPass6 : Ladder::LowPass24, upper,
            layout == ResonantLowEdge ? 0 : resonance);
        for (int i = 0; i < 2; ++i) add(Ladder::HighPass, lower, layout == ResonantLowEdge ? resonance : 0);
    }

    sweepDepth_ = 3.5f * values[FilterEnvDepth];
    sweptCount_ = layout == Clap ? 1 : filterCount_;
    sweepWaits_ = layout == Clap;
    sweep_ = 1;
    sweepTarget_ = 0.5f;
    sweepShare_ = 1 - start.falling(6 - 8 * 0.8f * values[FilterDecay]);
    framesToSweep_ = 0;
}

inline Lanes NoiseGrains::readNoise() {
    if (cursor_.finished()) return Lanes{};
    const float blend = std::min(density_ + densityExcess_, 1.0f) * (DrumWaves::densities - 1);
    const int thinner = std::min(static_cast<int>(blend), DrumWaves::densities - 2);
    const Lanes thin = cursor_.stereo(waves_[thinner]), dense = cursor_.stereo(waves_[thinner + 1]);
    const Lanes noise = thin + (dense - thin) * (blend - static_cast<float>(thinner));
    cursor_.advance(step_);
    densityExcess_ *= densityDecay_;
    return noise * ownShare_ + __builtin_shufflevector(noise, noise, 2, 3, 0, 1) * otherShare_;
}

inline void NoiseGrains::sweepFilters() {
    if (--framesToSweep_ < 0) {
        framesToSweep_ = sweepFrames - 1;
        const float factor = std::exp(sweepDepth_ * sweep_);
        for (int i = 0; i < sweptCount_; ++i) filters_[i].tune(cutoffs_[i] * factor);
    }
    if (!sweepWaits_ || grains_.hasReachedLast()) sweep_ += (std::exchange(sweepTarget_, 0.0f) - sweep_) * sweepShare_;
}

void NoiseGrains::render(Lanes* __restrict out, int frames) {
    for (int i = 0; i < frames; ++i) {
        Lanes sound = readNoise();
        const float grain = grains_.next();
        if (sweepDepth_ > 0) sweepFilters();
        for (int filter = 0; filter < filterCount_; ++filter) sound = filters_[filter].next(sound);

        // The limiter only ever turns down.
        const float peak = std::max(std::abs(sound[0]), std::abs(sound[1])) * grain;
        if (peak * limiterGain_ > 1) [[unlikely]]
            limiterGain_ = 1 / peak;
        out[i] += sound * (amplitude.next() * fadeIn_.next() * spike_.next() * gain_ * grain * limiterGain_);
    }
}

}  // namespace Zov::N4
