// Stereo phaser after four models: a chain of all-passes whose corner an LFO sweeps, mixed with the input.
#include <array>
#include <cmath>
#include <numbers>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"

namespace Zov::N4 {
namespace {

enum { Rate, Depth, Feedback, Offset, OffsetType, Model, Mix, ParameterCount };
enum { Vibe, Stone, Ninety, Tron };

const kxParameterTypeExp rateType(0.1f, 10, "%.2f", "Hz");
const kxParameterTypeFloat phaseType(-180, 180, "%+.0f", "deg");
const kxParameterTypeExp rateRatioType(25, 400, "%.0f", "%");
const kxParameterTypeString offsetTypeType("Phase|Rate");
const kxParameterTypeString modelType("Vibe|Stone|Ninety|Tron");

const ParameterRecord parameters[] = {
    {Rate, "Rate", 0, 0.5f, "Rate", &rateType},
    {Depth, "Depth", 0, 0.5f, "Depth", &percentType},
    {Feedback, "Feedback", 0, 0, "Feedback", &percentType},
    {Offset, "Offset", 0, 0.5f, "Offset", &phaseType},
    {OffsetType, "OffsetType", 0, 0, "Offset Type", &offsetTypeType},
    {Model, "Model", 0, 0.67f, "Model", &modelType},
    {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
};
const ParameterRecord rateOffset{Offset, "Offset", 0, 0.5f, "Offset", &rateRatioType};

constexpr int controlPeriod = 64;  // frames between two looks at the LFO
constexpr float ln100 = 4.605f;

// (c + 1/z) / (1 + c/z)
Lanes allPass(Lanes coefficient, Lanes input, Lanes& state) {
    const Lanes output = coefficient * input + state;
    state = input - coefficient * output;
    return output;
}

class VintagePhaser final : public N4Effect {
public:
    VintagePhaser(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    const ParameterRecord* getParameterInfo(int index) override {
        return index == Offset && rateMode_ ? &rateOffset : N4Effect::getParameterInfo(index);
    }

    bool prepare(kxStreamInfo* stream) override {
        N4Effect::prepare(stream);
        applyParameters();
        settle();
        countdown_ = 1;
        phaseLeft_ = phaseRight_ = 0;
        chains_ = Chains();
        return true;
    }

    void setParameter(int index, float x) override {
        kxDSP::setParameter(index, x);
        switch (index) {
            case Rate:
                lfoStep_ = rateType.realValue(x) * 2 * controlPeriod / sampleRate_;
                setParameter(Offset, getParameter(Offset));
                break;
            case Depth: {
                // The corner runs from 100^(1 + upper) down to 100^(1 + lower) Hz.
                float upper = 0, lower = 0;
                switch (model_) {
                    case Vibe:
                        upper = 0.69f + 0.287f * x + 0.1148f * (x - x * x);
                        lower = 0.69f - 0.44f * x;
                        break;
                    case Stone:
                        upper = 0.34f + 0.58f * x;
                        lower = 0.34f - 0.34f * x;
                        break;
                    case Ninety:
                        upper = 0.5f + 0.42f * x;
                        lower = 0.5f - 0.4f * x;
                        break;
                    case Tron:
                        upper = 0.77f + 0.14f * (2 * x - x * x);
                        lower = 0.77f - 0.56f * x;
                        break;
                }
                sweep_ = upper - lower;
                top_ = std::log(2 * std::numbers::pi_v<float> / sampleRate_) + ln100 + ln100 * upper;
                break;
            }
            case Feedback:
                feedback_.target = -0.9f * (2 * x - x * x);
                tronFeedback_.target = 0.4f * (x * x + x);
                break;
            case Offset:
                phaseOffset_.target = 2 * x + 1;
                lfoStepRight_ = lfoStep_ * rateRatioType.realValue(x) * 0.01f;
                break;
            case OffsetType: rateMode_ = offsetTypeType.stepOf(x) != 0; break;
            case Model:
                model_ = modelType.stepOf(x);
                setParameter(Depth, getParameter(Depth));
                break;
            case Mix:
                wet_.target = 2 * x - x * x;
                dry_.target = 1 - x * x;
                break;
        }
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        if (isResting(frames, flags)) return settle();
        const int model = model_;
        wet_.start(controlStep_);
        dry_.start(controlStep_);
        if (model == Tron)
            tronFeedback_.start(controlStep_);
        else if (model == Stone)
            feedback_.start(controlStep_);
        else
            feedback_.start(0.6f * feedback_.target - 0.1f, controlStep_);

        Chains c = chains_;
        const float dcCoefficient = 750 / sampleRate_;
        for (int i = offset; i < offset + frames; ++i) {
            if (--countdown_ == 0) {
                countdown_ = controlPeriod;
                moveCorners(c, model);
            }
            c.first += c.firstStep;
            c.second += c.secondStep;
            const Lanes x{in[0][i], in[1][i], 0, 0};
            const float wet = wet_.next(), dry = dry_.next();
            Lanes y;
            if (model == Tron) {
                y = tronFeedback_.next() * c.fedBack + x + 1e-8f;
                for (Lanes& state : c.states) y = allPass(c.first, y, state);
                c.fedBack = y - c.dc;
                c.dc += c.fedBack * dcCoefficient;
                y = x * dry + y * wet;
            } else {
                const Lanes u = x + 1e-8f;
                y = allPass(c.second, allPass(c.first, u, c.states[0]), c.states[1]) + feedback_.next() * c.fedBack;
                y = allPass(c.second, allPass(c.first, y, c.states[2]), c.states[3]);
                c.fedBack = y;
                y = u * dry + y * wet;
            }
            out[0][i] = y[0];
            out[1][i] = y[1];
        }
        if (model == Tron) {
            feedback_.settle();
        } else {
            tronFeedback_.settle();
            c.dc = Lanes{};
        }
        chains_ = c;
    }

private:
    // Left and right as two lanes.
    struct Chains {
        Lanes first{}, second{}, firstStep{}, secondStep{};  // coefficients of the odd and even all-passes
        Lanes states[6]{}, fedBack{}, dc{};
    };

    void settle() {
        for (Glide* glide : {&wet_, &dry_, &feedback_, &tronFeedback_, &phaseOffset_}) glide->settle();
    }

    // Sets the coefficients on their way to where the LFO stands now.
    void moveCorners(Chains& c, int model) {
        phaseLeft_ += lfoStep_;
        if (phaseLeft_ > 1) phaseLeft_ -= 2;
        if (rateMode_) {
            phaseRight_ += lfoStepRight_;
        } else {
            phaseOffset_.current += (phaseOffset_.target - phaseOffset_.current) * lfoStep_;
            phaseRight_ = phaseLeft_ + phaseOffset_.current;
        }
        while (phaseRight_ > 1) phaseRight_ -= 2;

        const float left = corner(std::abs(phaseLeft_), model), right = corner(std::abs(phaseRight_), model);
        const Lanes corners{left, right, 0, 0};
        const float ratio = model == Vibe ? 0.03f : model == Ninety ? 0.39f : 1;
        c.firstStep = (corners - 1 - c.first) * (1.0f / controlPeriod);
        c.secondStep = (ratio * corners - 1 - c.second) * (1.0f / controlPeriod);
    }

    float corner(float phase, int model) const {  // in radians per frame
        const float square = phase * phase;
        float shape = 2 * square - square * square;
        if (model == Tron) shape = (square - phase) * sweep_ + phase;
        if (model == Vibe) shape = (square - phase) * 0.3f + phase;
        return std::exp(top_ - shape * (ln100 * sweep_));
    }

    Glide wet_, dry_, feedback_, tronFeedback_, phaseOffset_;  // offset: 2 per cycle
    Relaxed<int> model_ = Ninety;
    Relaxed<bool> rateMode_ = false;
    Relaxed<float> lfoStep_ = 0.0f, lfoStepRight_ = 0.0f;  // per control period
    Relaxed<float> sweep_ = 0.0f, top_ = 0.0f;
    float phaseLeft_ = 0, phaseRight_ = 0;  // -1..1
    int countdown_ = 1;
    Chains chains_;
};

const RegisteredModule<VintagePhaser> registered("VintagePhaser", EffectModule);

}  // namespace
}  // namespace Zov::N4
