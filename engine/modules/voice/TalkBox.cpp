// Makes any sound speak vowels, moved by hand, by an LFO and by the level of the input.
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/songPhase.h"
#include "engine/modules/voice/vowels/vowelCycle.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Vowel, Formant, LfoSync, LfoRate, LfoWave, LfoDepth, EnvThresh, EnvAttack, EnvRelease, EnvDepth, Mix };

const kxParameterTypeVowel vowelType;
const kxParameterTypeFloat formantType(-12, 12, "%.2f"), thresholdType(-60, 0, "%.1f", "dB");
const kxParameterTypeLfoRate rateType(0.01f, 10);
const kxParameterTypeString waveType("Sine|Tri|Saw|Square|S&H|Random");
const kxParameterTypeExp timeType(0.1f, 10, "%.1f", "s");

const ParameterRecord parameters[] = {
    {Vowel, "Vowel", 0, 0.3f, "Vowel", &vowelType},
    {Formant, "Formant", 0, 0.5f, "Formant Shift", &formantType},
    {LfoSync, "LfoSync", 0, 0, "LFO Sync", &onOffType},
    {LfoRate, "LfoRate", 0, 0.5f, "LFO Rate", &rateType},
    {LfoWave, "LfoWave", 0, 0, "LFO Wave", &waveType},
    {LfoDepth, "LfoDepth", 0, 0.5f, "LFO Depth", &bipolarType},
    {EnvThresh, "EnvThresh", 0, 0.5f, "Env Thresh", &thresholdType},
    {EnvAttack, "EnvAttack", 0, 0.33f, "Env Attack", &timeType},
    {EnvRelease, "EnvRelease", 0, 0.33f, "Env Release", &timeType},
    {EnvDepth, "EnvDepth", 0, 0.5f, "Env Depth", &bipolarType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
};
const ParameterRecord syncedRate{LfoRate, "LfoRate", 0, 0.5f, "LFO Rate", &lfoNoteValues.type};

constexpr int vowelPositionKey = 12;
constexpr int rowCount = static_cast<int>(std::size(vowelCycle));

// Runs from 0 to 1.
struct VowelLfo {
    enum Wave { Sine, Triangle, Saw, Square, SampleAndHold, Random };

    // To a place that is counted in cycles. Entering another cycle draws a new random value.
    void moveTo(double cycles) {
        place = cycles;
        if (const SongStep step(place); std::exchange(cycle, step.number) != step.number)
            before = std::exchange(held, noise.unit());
    }

    float value(Wave wave) const {
        const float phase = phaseOf(place);
        const auto parabola = [phase](float centre) { return 8 * (phase - centre) * (phase - centre); };
        switch (wave) {
            case Sine: return phase < 0.5f ? 1 - parabola(0.25f) : parabola(0.75f);
            case Triangle: return phase < 0.5f ? 2 * phase : 2 - 2 * phase;
            case Saw: return phase;
            case Square: return phase < 0.5f ? 1 : 0;
            case SampleAndHold: return held;
            default: return held + (1 - phase) * (before - held);
        }
    }

    double place = 0;
    std::int64_t cycle = 0;
    float held = 0, before = 0;
    Noise noise{1};
};

class TalkBox final : public N4Effect {
public:
    TalkBox(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    // Not showWhileOn(): at exactly 0.5 this switch is still off.
    const ParameterRecord* getParameterInfo(int index) override {
        return index == LfoRate && switchedOn(LfoSync) ? &syncedRate : N4Effect::getParameterInfo(index);
    }

    void setParameter(int index, float x) override {
        N4Effect::setParameter(index, x);
        if (index == Vowel) position_ = getParameter(Vowel);
        if (index == LfoSync) reportAgain(LfoRate);
    }

    const void* getData(int key, int& length) override {
        return key == vowelPositionKey ? answers_.copy<float>(key, position_, length) : noAnswer(length);
    }

private:
    void reset() override {
        mouth_.reset(sampleRate_);
        controlPeriod_ = std::max(static_cast<int>(sampleRate_ * 0.00073f), 1);
        untilControl_ = 1;
        lfo_ = {};
        dither_ = 9999;
        position_ = getParameter(Vowel);
    }

    void update() override {
        const auto envelopeShare = [this](int index) {
            return 1 - std::exp(-std::exp(10 - 9 * getParameter(index)) / sampleRate_);
        };
        vowel_ = getParameter(Vowel);
        formantFactor_ = mouth_.formantFactor(getParameter(Formant));

        synced_ = switchedOn(LfoSync) && stream_;
        wave_ = static_cast<VowelLfo::Wave>(stepOf(LfoWave));
        const double pace = wave_ >= VowelLfo::SampleAndHold ? 2 : 1;
        cyclesPerQuarterNote_ = pace * lfoNoteValues.at(getParameter(LfoRate));
        cyclesPerFrame_ = synced_ ? cyclesPerQuarterNote_ * stream_->quarterNotesPerSample()
                                  : pace * realValue(LfoRate) / sampleRate_;
        const float depth = 2 * getParameter(LfoDepth) - 1;
        lfoDepth_ = depth * std::abs(depth);

        threshold_ = std::exp((getParameter(EnvThresh) - 1) * 6.9f);
        attack_ = envelopeShare(EnvAttack);
        release_ = envelopeShare(EnvRelease);
        envelopeDepth_ = getParameter(EnvDepth) - 0.5f;
        mix_.target = getParameter(Mix) * (2 - getParameter(Mix));
    }

    void settle() override {
        peak_ = envelope_ = 0;
        mouth_.shape = vowelCycle[static_cast<int>(rowCount * phaseOf(vowel_)) % rowCount].stretched(formantFactor_);
    }

    void rest(int frames) override {
        if (!synced_) lfo_.place += cyclesPerFrame_ * frames;
    }

    void render(const Block& block) override {
        for (int i = 0; i < block.frames; ++i) {
            const Lanes dry = Lanes{block.left[i], block.right[i]} + 1e-8f;
            peak_ = std::max(peak_, std::abs(dry[0] + dry[1]));
            if (--untilControl_ == 0) control(i);
            const Lanes mixed = dry + (mouth_.process(dry) - dry) * mix_.next();
            block.left[i] = mixed[0];
            block.right[i] = mixed[1];
        }
    }

    void control(int frame) {
        untilControl_ = controlPeriod_;
        // The envelope stands at its depth in silence, and sound drives it to 0.
        if (peak_ > threshold_)
            envelope_ -= std::min(4 * peak_, 1.0f) * attack_ * envelope_;
        else
            envelope_ += (envelopeDepth_ - envelope_) * release_;
        peak_ *= 0.9f;

        lfo_.moveTo(synced_ && wave_ != VowelLfo::Random ? songTime(*stream_, frame) * cyclesPerQuarterNote_
                                                         : lfo_.place + cyclesPerFrame_ * controlPeriod_);
        const float position = phaseOf(lfo_.value(wave_) * lfoDepth_ + vowel_ + envelope_);
        position_ = position;

        // Between two rows chance decides, and the glide makes a blend of it.
        dither_ = static_cast<std::uint16_t>(dither_ * 13709 + 13849);
        const float place = rowCount * position;
        int row = static_cast<int>(place);
        if (place - static_cast<float>(row) > dither_ / 65535.0f) ++row;
        mouth_.approach(vowelCycle[row % rowCount].stretched(formantFactor_), 1000 / sampleRate_);
    }

    VowelFilter mouth_;
    float vowel_ = 0, formantFactor_ = 1;
    int controlPeriod_ = 1, untilControl_ = 1;  // frames
    std::uint16_t dither_ = 0;

    VowelLfo lfo_;
    VowelLfo::Wave wave_ = VowelLfo::Sine;
    bool synced_ = false;
    double cyclesPerQuarterNote_ = 0, cyclesPerFrame_ = 0;
    float lfoDepth_ = 0;

    float threshold_ = 0, attack_ = 0, release_ = 0, envelopeDepth_ = 0, peak_ = 0, envelope_ = 0;
    Glide mix_{glides_};
    Relaxed<float> position_ = parameters[Vowel].defaultValue;  // in the cycle of vowels, for the editor
    Answers answers_;
};

const RegisteredModule<TalkBox> registered("TalkBox", EffectModule);

}  // namespace
}  // namespace Zov::N4
