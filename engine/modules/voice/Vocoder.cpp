// Lets one input channel, the carrier, speak with the mouth of the other, the modulator. The vocoding runs at some
// 22 kHz; above a crossover the modulator's highs merely open those of the carrier. Mono.
#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/TunedFilterPair.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/voice/vocoder/BandVocoder.h"
#include "engine/modules/voice/vocoder/PredictionVocoder.h"

namespace Zov::N4 {
namespace {

// clang-format off
enum {
    Modulator, Mode, Bands, LowBand, HighBand, LogLin, Resonance, Attack, Release, Formant,
    ModMix, ModHigh, VocMix, VocHigh, CarMix,
};
// clang-format on

const kxParameterTypeString sideType("Left|Right"), modeType("Digital|Analog");
const kxParameterTypeInt bandsType(4, 20);
const kxParameterTypeExp lowType(50, 800, "%.0f", "Hz"), highType(2, 8, "%.1f", "kHz");
const kxParameterTypeFloat formantType(-12, 12, "%+.2f");
const kxParameterTypedB levelType(-100, 12, "%+.1f");

const ParameterRecord parameters[] = {
    {Modulator, "Modulator", 0, 0, "Modulator", &sideType},
    {Mode, "Mode", 0, 1, "Mode", &modeType},
    {Bands, "Bands", 0, 0.5f, "Bands", &bandsType},
    {LowBand, "LowBand", 0, 0.25f, "Low Band", &lowType},
    {HighBand, "HighBand", 0, 0.793f, "High Band", &highType},
    {LogLin, "LogLin", 0, 0, "Log / Lin", &percentType},
    {Resonance, "Resonance", 0, 0.5f, "Resonance", &percentType},
    {Attack, "Attack", 0, 0.2f, "Attack", &percentType},
    {Release, "Release", 0, 0.2f, "Release", &percentType},
    {Formant, "Formant", 0, 0.5f, "Formant Shift", &formantType},
    {ModMix, "ModMix", 0, 0, "Modulator Mix", &levelType},
    {ModHigh, "ModHigh", 0, 0, "Modulator Hi", &levelType},
    {VocMix, "VocMix", 0, 0.5f, "Vocoder Mix", &levelType},
    {VocHigh, "VocHigh", 0, 0.5f, "Vocoder Hi", &levelType},
    {CarMix, "CarMix", 0, 0, "Carrier Mix", &levelType},
};

class Vocoder final : public N4Effect {
public:
    Vocoder(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override {
        divider_ = untilStep_ = std::max(static_cast<int>(sampleRate_ / 22000), 1);
        modulatorLows_ = vocoded_ = highEnvelope_ = 0;
        modulatorSplit_ = carrierSplit_ = outputFilter_ = {};
        modulatorSplit_.setPosition(11500 / sampleRate_);
        bands_ = {};
        prediction_.clear();
    }

    void update() override {
        const auto squared = [this](int index) { return getParameter(index) * getParameter(index); };
        const auto share = [this](float logRate) { return 1 - std::exp(-std::exp(logRate) / sampleRate_); };

        modulatorIsRight_ = stepOf(Modulator) == 1;
        if (const bool digital = stepOf(Mode) == 0; std::exchange(digital_, digital) != digital) {
            if (digital)
                prediction_.clear();
            else
                bands_ = {};
        }
        emphasis_ = onePoleCoefficient((digital_ ? 9000 : 300) / sampleRate_);
        crossover_ = (11000 + 7000 * getParameter(HighBand)) / sampleRate_;

        const float divider = static_cast<float>(divider_), stepRate = sampleRate_ / divider;
        const float attack = share(9 - 6 * getParameter(Attack));
        const float release = getParameter(Release) >= 0.99f ? 0 : share(6 - 6 * getParameter(Release));
        const float width = (1 - getParameter(Resonance)) * (1 - getParameter(Resonance));
        const float modulatorFactor = std::exp2(-realValue(Formant) / 12);
        const int bands = stepOf(Bands);
        bands_.design({.bands = bands,
                       .lowest = realValue(LowBand) / stepRate,
                       .highest = 1000 * realValue(HighBand) / stepRate,
                       .linearity = squared(LogLin),
                       .damping = 0.4f * width + 0.05f,
                       .modulatorFactor = modulatorFactor,
                       .attack = attack,
                       .release = release});
        prediction_.modulatorFactor = modulatorFactor;
        highAttack_ = attack / divider;
        highRelease_ = release / divider;

        // The factors are by ear.
        const float vocoderGain = 28 * 1.2f * squared(VocMix);
        prediction_.gain = vocoderGain;
        bandsGain_ = vocoderGain * ((getParameter(Bands) + 0.5f) * width + 0.75f) / static_cast<float>(bands);
        modulatorGain_ = 4 * squared(ModMix);
        modulatorHighGain_ = 40 * squared(ModHigh);
        carrierHighGain_ = 500 * squared(VocHigh);
        carrierGain_ = 4 * squared(CarMix);
    }

    void settle() override {
        for (TunedFilterPair* pair : {&carrierSplit_, &outputFilter_}) pair->setPosition(crossover_);
    }

    void render(const Block& block) override {
        for (TunedFilterPair* pair : {&carrierSplit_, &outputFilter_})
            pair->travelTo(crossover_, static_cast<float>(block.frames) / sampleRate_);
        const float* const modulators = modulatorIsRight_ ? block.right : block.left;
        const float* const carriers = modulatorIsRight_ ? block.left : block.right;
        for (int i = 0; i < block.frames; ++i) {
            const float modulator = modulators[i], carrier = carriers[i];
            modulatorLows_ += (modulator - 1e-6f - modulatorLows_) * emphasis_;
            const float modulatorLow = modulatorSplit_.process(modulator - modulatorLows_);
            const float carrierLow = carrierSplit_.process(carrier + 1e-6f);
            if (--untilStep_ == 0) {
                untilStep_ = divider_;
                vocoded_ = digital_ ? prediction_.process(modulatorLow, carrierLow)
                                    : bands_.process(modulatorLow, carrierLow) * bandsGain_;
            }
            const float modulatorHigh = modulatorSplit_.highBand() + 1e-8f;
            const float rise = std::abs(modulatorHigh) - highEnvelope_;
            highEnvelope_ += std::max(rise, 0.0f) * highAttack_ + std::min(rise, 0.0f) * highRelease_;
            block.left[i] = block.right[i] =
                outputFilter_.process(vocoded_) + carrierSplit_.highBand() * highEnvelope_ * carrierHighGain_ +
                modulatorHigh * modulatorHighGain_ + modulator * modulatorGain_ + carrier * carrierGain_;
        }
    }

    bool modulatorIsRight_ = false, digital_ = false;
    int divider_ = 1, untilStep_ = 1;         // frames from one step of the vocoding to the next
    float emphasis_ = 0, modulatorLows_ = 0;  // a high-pass before the modulator
    float crossover_ = 0.5f;
    TunedFilterPair modulatorSplit_, carrierSplit_, outputFilter_;
    BandVocoder bands_;
    PredictionVocoder prediction_;
    float vocoded_ = 0;
    float highEnvelope_ = 0, highAttack_ = 0, highRelease_ = 0;
    float bandsGain_ = 0, modulatorGain_ = 0, modulatorHighGain_ = 0, carrierHighGain_ = 0, carrierGain_ = 0;
};

const RegisteredModule<Vocoder> registered("Vocoder", EffectModule), alias("MIDIVocoder", EffectModule);

}  // namespace
}  // namespace Zov::N4
