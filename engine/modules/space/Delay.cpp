// Stereo echo in three routings, with filters for the repeats. Every change crossfades from the old taps and gains to
// the new ones. DynamicDelay also lets the input's level duck or open the echoes and their feedback.
#include <algorithm>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/noteValues.h"
#include "engine/modules/space/lines/CutFilters.h"
#include "engine/modules/space/lines/EchoLine.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Mode, Sync, Time, Feedback, Ratio, Width, LowCut, HighCut, PlainMix };
enum { EnvFbk = PlainMix, EnvMix, EnvRate, DynamicMix };
enum { Mono, Stereo, Cross };

const kxParameterTypeString modeType("Mono|Stereo|Cross");
const kxParameterTypeDelayTime timeType;
const kxParameterTypeDelayRatio ratioType;
const kxParameterTypeExp envelopeRateType(0.01f, 1, nullptr, "s");

const ParameterRecord plainParameters[] = {
    {Mode, "Mode", 0, 0, "Mode", &modeType},
    {Sync, "Sync", 0, 1, "Sync", &onOffType},
    {Time, "Time", 0, 0.3532f, "Delay", &timeType},
    {Feedback, "Feedback", 0, 0.5f, "Feedback", &percentType},
    {Ratio, "Ratio", 0, 0.5f, "L/R Ratio", &ratioType},
    {Width, "Width", 0, 1, "Width", &percentType},
    {LowCut, "LowCut", 0, 0, "Low Cut", &lowCutType},
    {HighCut, "HighCut", 0, 1, "High Cut", &highCutType},
    {PlainMix, "Mix", 0, 0.5f, "Mix", &percentType},
};
const ParameterRecord dynamicParameters[] = {
    plainParameters[Mode],
    plainParameters[Sync],
    plainParameters[Time],
    plainParameters[Feedback],
    {Ratio, "Ratio", 0, 0.5f, "Ratio", &ratioType},
    plainParameters[Width],
    plainParameters[LowCut],
    plainParameters[HighCut],
    {EnvFbk, "EnvFbk", 0, 0.25f, "Env > Fbk", &bipolarType},
    {EnvMix, "EnvMix", 0, 0, "Env > Mix", &bipolarType},
    {EnvRate, "EnvRate", 0, 0.5f, "Env Rate", &envelopeRateType},
    {DynamicMix, "Mix", 0, 0.5f, "Mix", &percentType},
};
const ParameterRecord syncedTime{Time, "Time", 0, 0.3532f, "Delay", &longDelayNoteValues.type};

// Jumps to each peak, falls from it, and is smoothed once more.
struct Envelope {
    float process(float left, float right) {
        const float level = std::max(std::abs(left) + 1e-8f, std::abs(right));
        peak = level > peak ? level : peak + (level - peak) * coefficient;
        return smoothed += (peak - smoothed) * coefficient;
    }
    float coefficient = 0, peak = 0, smoothed = 0;
};

// The gain that an envelope leaves: below the middle of `amount` it ducks, above it opens.
struct EnvelopeGain {
    explicit EnvelopeGain(float amount = 0.5f)
        : scale(40 * (amount - 0.5f) * std::abs(amount - 0.5f)), offset(1 - 2.2f * std::max(amount - 0.5f, 0.0f)) {}
    float at(float envelope) const { return std::min(std::max(scale * envelope + offset, 0.0f), 1.0f); }
    float scale, offset;
};

template <bool isDynamic>
class StereoDelay final : public N4Effect {
public:
    StereoDelay(kxDSP* owner, kxStreamInfo* stream)
        : N4Effect(owner, stream, isDynamic ? std::span<const ParameterRecord>(dynamicParameters) : plainParameters) {
        showWhileOn(Sync, syncedTime);
    }

    bool setData(int key, const void*, int) override {
        if (!isDynamic || key != DataKey::FullyWet) return false;
        setParameter(Sync, 0);  // all that it does for a send
        return true;
    }

private:
    int longest() const { return framesOf(4); }

    void reset() override {
        line_.resize(longest());
        tailLength_ = 2 * longest();
        filterLeft_ = filterRight_ = {};
    }

    void update() override {
        const float ratio = getParameter(Ratio);
        const float frames = stepOf(Sync)
                                 ? syncedLength(*stream_, longDelayNoteValues.at(getParameter(Time)), longest())
                                 : fittedLength(realValue(Time) * 0.001f * sampleRate_, longest());
        line_.taps.aimAt(EchoOffsets::atRatio(frames, ratio));
        line_.taps.request();

        // Where the sides stay apart, the shorter one gets more, so that both decay about alike in a second.
        mode_ = stepOf(Mode);
        const float feedback = 0.95f * getParameter(Feedback);
        const bool evensOut = mode_ == Stereo && getParameter(Feedback) > 0.05f;
        const float shorter = evensOut ? std::pow(feedback, 1 - std::abs(ratio - 0.5f)) : feedback;
        feedbackLeft_.target = ratio < 0.5f ? shorter : feedback;
        feedbackRight_.target = ratio < 0.5f ? feedback : shorter;

        lowCut_ = lowCutCoefficient(getParameter(LowCut), sampleRate_);
        highCut_ = highCutCoefficient(getParameter(HighCut), sampleRate_);
        const float width = getParameter(Width), mix = getParameter(isDynamic ? +DynamicMix : +PlainMix);
        cross_.target = 0.5f - 0.5f * width * width;
        wet_.target = 2 * mix - mix * mix;
        dry_.target = 1 - mix * mix;

        if (!isDynamic) return;
        envelope_.coefficient = 1 - std::exp(-std::exp(5 - 4 * getParameter(EnvRate)) / sampleRate_);  // 7 to 370 ms
        feedbackByLevel_ = EnvelopeGain(getParameter(EnvFbk));
        wetByLevel_ = EnvelopeGain(getParameter(EnvMix));
    }

    void settle() override {
        line_.taps.settle();
        envelope_.peak = envelope_.smoothed = 0;
    }
    void fadeIn() override { input_.restart(); }

    void render(const Block& block) override {
        if (line_.isEmpty()) return;
        line_.startBlock(controlStep_, block.frames);
        for (Glide* glide : {&wet_, &dry_, &cross_, &feedbackLeft_, &feedbackRight_}) line_.taps.carry(*glide);
        for (int i = 0; i < block.frames; ++i) {
            line_.taps.advance();
            const float left = filterLeft_.process(line_.read(&EchoOffsets::left), highCut_, lowCut_);
            const float right = filterRight_.process(line_.read(&EchoOffsets::right), highCut_, lowCut_);
            const float inLeft = block.left[i], inRight = block.right[i];
            float wet = wet_.next(), feedbackLeft = feedbackLeft_.next(), feedbackRight = feedbackRight_.next();
            if constexpr (isDynamic) {
                const float level = envelope_.process(inLeft, inRight), share = feedbackByLevel_.at(level);
                wet *= wetByLevel_.at(level);
                feedbackLeft *= share;
                feedbackRight *= share;
            }

            const float gain = input_.next();
            if (mode_ == Mono) {
                const float both =
                    ((inLeft + inRight) * 0.5f + line_.ofLongerTap(left, right) * feedbackLeft) * gain + 1e-8f;
                line_.write(both, both);
            } else {
                float toLeft = inLeft + left * feedbackLeft + 1e-8f, toRight = inRight + right * feedbackRight + 1e-8f;
                if (mode_ == Cross) std::swap(toLeft, toRight);
                line_.write(toLeft * gain, toRight * gain);
            }

            const float cross = (left - right) * cross_.next(), dry = dry_.next();
            block.left[i] = (left - cross) * wet + inLeft * dry;
            block.right[i] = (right + cross) * wet + inRight * dry;
        }
        line_.taps.endBlock();
        listenToTail(block);
    }

    Glide wet_, dry_, feedbackLeft_, feedbackRight_, cross_;  // cross: what each echo takes of the other
    InputFade input_{glides_};
    int mode_ = Mono;
    float highCut_ = 1, lowCut_ = 0;
    EchoLine line_;
    CutFilters filterLeft_, filterRight_;
    Envelope envelope_;
    EnvelopeGain feedbackByLevel_, wetByLevel_;
};

const RegisteredModule<StereoDelay<false>> plain("Delay", EffectModule);
const RegisteredModule<StereoDelay<true>> dynamic("DynamicDelay", EffectModule);

}  // namespace
}  // namespace Zov::N4
