// Fewer bits and a lower sample rate, which an LFO and the signal's level can move; with or without aliasing.
#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/BandLimitedSteps.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/StateVariable.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/songPhase.h"

namespace Zov::N4 {
namespace {

// clang-format off
enum {
    BitDepth, Clip, Rectify, NoiseMod, SampleRate, AntiAlias, PreFilter, PostFilter,
    LfoSync, LfoRate, LfoWave, LfoDepth, EnvAttack, EnvRelease, EnvDepth, Mix,
    DcBias  // hidden
};
// clang-format on

const kxParameterTypeSquared bitsType(1, 16, "%.1f", "bit"), biasType(0.001f, 0.5f, "%.2f", "lsb");
const kxParameterTypeFloat clipType(0, 40, "%.1f", "dB");
const kxParameterTypeExp rateType(500, 50000, nullptr, "Hz"), filterType(0.125f, 2, "%.2f", "Fs");
const kxParameterTypeExp timeType(0.1f, 10, "%.1f", "s");
const kxParameterTypeLfoRate lfoRateType(0.01f, 10);
const kxParameterTypeString waveType("Sine|Tri|Saw|Square|Morse|S&H|Random");

const ParameterRecord parameters[] = {
    {BitDepth, "BitDepth", 0, 1, "Bit Depth", &bitsType},
    {Clip, "Clip", 0, 0, "Clip", &clipType},
    {Rectify, "Rectify", 0, 0, "Rectify", &percentType},
    {NoiseMod, "Noise", 0, 0, "Noise Mod", &percentType},
    {SampleRate, "SampleRate", 0, 1, "Sample Rate", &rateType},
    {AntiAlias, "AntiAlias", 0, 0, "Anti-Alias", &onOffType},
    {PreFilter, "PreFilter", 0, 0.5f, "Pre", &filterType},
    {PostFilter, "PostFilter", 0, 0.75f, "Post", &filterType},
    {LfoSync, "LfoSync", 0, 0, "LFO Sync", &onOffType},
    {LfoRate, "LfoRate", 0, 0.5f, "LFO Rate", &lfoRateType},
    {LfoWave, "LfoWave", 0, 0, "LFO Wave", &waveType, nullptr, 2},
    {LfoDepth, "LfoDepth", 0, 0.5f, "LFO Depth", &bipolarType},
    {EnvAttack, "EnvAttack", 0, 0.33f, "Env Attack", &timeType},
    {EnvRelease, "EnvRelease", 0, 0.33f, "Env Release", &timeType},
    {EnvDepth, "EnvDepth", 0, 0.5f, "Env Depth", &bipolarType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
    {DcBias, "DcBias", 0, 0.5f, "DC Bias", &biasType},
};
const ParameterRecord syncedRate = {LfoRate, "LfoRate", 0, 0.5f, "LFO Rate", &lfoNoteValues.type};

constexpr float logOf100 = 4.60517f;

class Lfo {
public:
    enum Wave { Sine, Triangle, Saw, Square, Morse, Held, Random };

    void advance(double cycles) { moveTo(SongStep(phase_ + cycles), 0); }
    void follow(SongStep song) {
        moveTo(song, songCycle_);
        songCycle_ = song.number;
    }

    float value(Wave wave) const {  // 0..1
        const auto phase = static_cast<float>(phase_);
        const float fromPeak = phase - (phase < 0.5f ? 0.25f : 0.75f), parabola = 8 * fromPeak * fromPeak;
        switch (wave) {
            case Sine: return phase < 0.5f ? 1 - parabola : parabola;
            case Triangle: return 1 - std::abs(2 * phase - 1);
            case Saw: return phase;
            case Square: return phase < 0.5f ? 1 : 0;
            case Morse: return drawn_ > 0.5f ? 1 : 0;
            case Held: return drawn_;
            default: return std::lerp(drawnBefore_, drawn_, phase);
        }
    }

private:
    void moveTo(SongStep place, std::int64_t lastCycle) {
        phase_ = place.passed;
        if (place.number != lastCycle) drawnBefore_ = std::exchange(drawn_, noise_.unit());
    }

    double phase_ = 0;
    std::int64_t songCycle_ = 0;
    float drawn_ = 0, drawnBefore_ = 0;
    Noise noise_{2};
};

// Four poles, with a gain of 2. Left and right are two lanes, here and below.
struct SteepLowPass {
    StateVariable<Lanes> first, second;

    Lanes process(Lanes x, float coefficient) {  // at most 1
        const Lanes before = first.low;
        first.process(x, coefficient, 1.0f);
        second.process(first.low + before, 1.7f * coefficient, 0.32f);
        return second.low;
    }
};

class Decimator final : public N4Effect {
public:
    Decimator(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters, DcBias) {
        showWhileOn(LfoSync, syncedRate);
    }

private:
    // The way without aliasing.
    struct Smooth {
        SteepLowPass before, after;
        BandLimitedSteps steps[2];
        Lanes held{}, sum{};
    };

    void reset() override {
        framesPerTick_ = std::max(static_cast<int>(sampleRate_ * 0.00073f), 1);
        untilTick_ = 1;
        holdLeft_ = 0.5f;
        held_ = dc_ = Lanes{};
        smooth_ = {};
        lfo_ = {};
        noise_.restart();
    }

    void update() override {
        const float bits = getParameter(BitDepth), rectify = getParameter(Rectify);
        steps_ = std::exp(15.942f * bits * bits);
        stepSize_ = 1 / std::max(steps_, 4.0f);
        stepOffset_ = 100 + realValue(DcBias);
        drive_.target = std::exp(4.605f * getParameter(Clip));
        clipLevel_.target = 1 / std::min<float>(drive_.target, 4);
        rectify_.target = (rectify * rectify - rectify) * 0.66667f + rectify;  // half-wave in the middle
        noiseAmount_ = getParameter(NoiseMod) * getParameter(NoiseMod);
        mix_.target = getParameter(Mix);

        logHoldLength_ = std::log(sampleRate_ / realValue(SampleRate));
        antiAlias_ = getParameter(AntiAlias) >= 0.5f;
        if (!antiAlias_) smooth_ = {};
        preMultiple_ = 6.4f * realValue(PreFilter);  // about 2 pi
        postMultiple_ = 6.4f * realValue(PostFilter);

        wave_ = static_cast<Lfo::Wave>(stepOf(LfoWave));
        synced_ = stepOf(LfoSync);
        cyclesPerQuarterNote_ = lfoNoteValues.at(getParameter(LfoRate));
        cyclesPerFrame_ =
            synced_ ? cyclesPerQuarterNote_ * stream_->quarterNotesPerSample() : realValue(LfoRate) / sampleRate_;
        if (wave_ >= Lfo::Morse) cyclesPerFrame_ *= 2;  // a way up and down takes two values
        lfoDepth_ = logOf100 * std::pow(2 * getParameter(LfoDepth) - 1, 3.0f);

        const auto coefficient = [&](int index) {
            return -std::expm1(-std::exp(10 - 9 * getParameter(index)) / sampleRate_);
        };
        const float depth = getParameter(EnvDepth) - 0.5f;
        attack_ = coefficient(EnvAttack);
        release_ = coefficient(EnvRelease);
        envelopeDepth_ = 8 * logOf100 * std::abs(depth) * depth;
    }

    void settle() override { peak_ = envelope_ = 0; }

    void rest(int frames) override {
        if (!synced_) lfo_.advance(cyclesPerFrame_ * frames);
    }

    void tick(int frame) {
        envelope_ += (peak_ - envelope_) * (peak_ > envelope_ ? attack_ : release_);
        peak_ *= 0.9f;
        if (synced_ && wave_ != Lfo::Random)
            lfo_.follow(SongStep(songTime(*stream_, frame) * cyclesPerQuarterNote_));
        else
            lfo_.advance(cyclesPerFrame_ * framesPerTick_);
        const float length = std::exp(logHoldLength_ - lfo_.value(wave_) * lfoDepth_ - envelopeDepth_ * envelope_);
        holdLength_ = std::min(std::max(1.0f, length), sampleRate_ / 440);
        preCoefficient_ = std::min(preMultiple_ / holdLength_, 1.0f);
        postCoefficient_ = std::min(postMultiple_ / holdLength_, 1.0f);
    }

    Lanes degraded(Lanes x, float steps) {
        if (clips_) {
            const float left = noise_.unit(), right = left + 0.5f - static_cast<float>(left > 0.5f);
            x = limited((x + (Lanes{left, right} * x - x) * noiseAmount_) * drive_.current, 1) * clipLevel_.current;
        }
        x = (truncated(steps * x + stepOffset_) - stepOffset_) * stepSize_;
        return x + (2 * magnitude(x) - x) * rectify_.current;
    }

    Lanes holdPlainly(Lanes x) {
        peak_ = std::max(peak_, std::abs(x[0] + x[1]));
        if (--holdLeft_ < 0) {
            holdLeft_ += holdLength_;
            held_ = degraded(x, steps_);
        }
        return held_;
    }

    Lanes holdSmoothly(Lanes x, float leak) {
        Smooth& s = smooth_;
        const Lanes before = s.before.second.low, now = s.before.process(x, preCoefficient_);
        peak_ = std::max(peak_, std::abs(now[0] + now[1]));
        if (--holdLeft_ < 0) {  // by as much as has passed since the value was due
            const Lanes held = degraded(now + (now - before) * holdLeft_, steps_ / 2);
            for (const int side : {0, 1}) s.steps[side].add(-holdLeft_, held[side] - s.held[side]);
            s.held = held;
            holdLeft_ += holdLength_;
        }
        s.sum += Lanes{s.steps[0].next(), s.steps[1].next()} - s.sum * leak;
        return s.after.process(0.5f * s.sum, postCoefficient_);
    }

    void render(const Block& block) override {
        clips_ = drive_.target > 1.01f || drive_.step != 0 || noiseAmount_ > 0.01f;
        const float dcCoefficient = 100 / sampleRate_;
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            if (--untilTick_ == 0) {
                untilTick_ = framesPerTick_;
                tick(i);
            }
            const Lanes dry = {block.left[i], block.right[i]};
            const Lanes wet = antiAlias_ ? holdSmoothly(dry, dcCoefficient) : holdPlainly(dry);
            dc_ += (wet - dc_) * dcCoefficient;
            const Lanes y = dry + (wet - dc_ - dry) * mix_.current;
            block.left[i] = y[0];
            block.right[i] = y[1];
        }
    }

    Glide mix_{glides_}, drive_{glides_}, clipLevel_{glides_}, rectify_{glides_};
    float steps_ = 1, stepSize_ = 1, stepOffset_ = 0, noiseAmount_ = 0;  // steps_: so many lie between 0 and 1
    bool clips_ = false;
    Noise noise_;

    float logHoldLength_ = 0, holdLength_ = 1, holdLeft_ = 0;  // frames
    Lanes held_{}, dc_{};
    bool antiAlias_ = false;
    float preMultiple_ = 0, postMultiple_ = 0, preCoefficient_ = 0, postCoefficient_ = 0;
    Smooth smooth_;

    int framesPerTick_ = 32, untilTick_ = 1;
    Lfo lfo_;
    Lfo::Wave wave_ = Lfo::Sine;
    bool synced_ = false;
    double cyclesPerQuarterNote_ = 0, cyclesPerFrame_ = 0;
    float lfoDepth_ = 0, envelopeDepth_ = 0, attack_ = 0, release_ = 0, peak_ = 0, envelope_ = 0;
};

const RegisteredModule<Decimator> registered("Decimator", EffectModule);

}  // namespace
}  // namespace Zov::N4
