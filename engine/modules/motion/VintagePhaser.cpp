// Stereo phaser after four models: a chain of all-passes whose corner an LFO sweeps, mixed with the input.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/MutedSwitch.h"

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
constexpr float highestCorner = 1.9f;  // radians per frame; from 2 on an all-pass runs away

// (c + 1/z) / (1 + c/z)
Lanes allPass(Lanes coefficient, Lanes input, Lanes& state) {
    const Lanes output = coefficient * input + state;
    state = input - coefficient * output;
    return output;
}

// The corner runs from 100^(1 + upper) down to 100^(1 + lower) Hz.
struct Sweep {
    float upper, lower;
};

Sweep sweepOf(int model, float depth) {  // by ear
    switch (model) {
        case Vibe: return {0.69f + 0.287f * depth + 0.1148f * (depth - depth * depth), 0.69f - 0.44f * depth};
        case Stone: return {0.34f + 0.58f * depth, 0.34f - 0.34f * depth};
        case Ninety: return {0.5f + 0.42f * depth, 0.5f - 0.4f * depth};
        default: return {0.77f + 0.14f * (2 * depth - depth * depth), 0.77f - 0.56f * depth};
    }
}

class VintagePhaser final : public N4Effect {
public:
    VintagePhaser(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
        showWhileOn(OffsetType, rateOffset);
    }

private:
    // Left and right as two lanes.
    struct Chains {
        Lanes first{}, second{}, firstStep{}, secondStep{};  // coefficients of the odd and even all-passes
        Lanes states[6]{}, fedBack{}, dc{};
    };

    void reset() override {
        countdown_ = 1;
        phaseLeft_ = phaseRight_ = 0;
        chains_ = Chains();
    }

    void update() override {
        const float feedback = getParameter(Feedback), offset = getParameter(Offset), mix = getParameter(Mix);
        if (stepOf(Model) != model_) change_.request();
        rateMode_ = stepOf(OffsetType) != 0;
        lfoStep_ = realValue(Rate) * 2 * controlPeriod / sampleRate_;
        lfoStepRight_ = lfoStep_ * rateRatioType.realValue(offset) * 0.01f;
        phaseOffset_.target = 2 * offset + 1;

        const auto [upper, lower] = sweepOf(model_, getParameter(Depth));
        sweep_ = upper - lower;
        top_ = std::log(2 * std::numbers::pi_v<float> / sampleRate_) + ln100 + ln100 * upper;

        const float fullFeedback = -0.9f * (2 * feedback - feedback * feedback);
        feedback_.target = model_ == Vibe || model_ == Ninety ? 0.6f * fullFeedback - 0.1f : fullFeedback;
        tronFeedback_.target = 0.4f * (feedback * feedback + feedback);
        wet_.target = change_.isMuting() ? 0 : 2 * mix - mix * mix;
        dry_.target = change_.isMuting() ? 1 : 1 - mix * mix;
    }

    void settle() override {
        if (change_.settle()) {
            takeModel();
            glides_.settle();
        }
        phaseOffset_.settle();
    }

    void takeModel() {
        model_ = stepOf(Model);
        update();
    }

    void render(const Block& block) override {
        if (change_.isDue(wet_.current, block.frames)) takeModel();
        Chains c = chains_;
        const float dcCoefficient = 750 / sampleRate_;
        for (int i = 0; i < block.frames; ++i) {
            if (--countdown_ == 0) {
                countdown_ = controlPeriod;
                moveCorners(c);
            }
            glides_.next();
            c.first += c.firstStep;
            c.second += c.secondStep;
            Lanes x{block.left[i], block.right[i], 0, 0}, y;
            if (model_ == Tron) {
                y = tronFeedback_.current * c.fedBack + x + 1e-8f;
                for (Lanes& state : c.states) y = allPass(c.first, y, state);
                c.fedBack = y - c.dc;
                c.dc += c.fedBack * dcCoefficient;
            } else {
                x += 1e-8f;
                y = allPass(c.second, allPass(c.first, x, c.states[0]), c.states[1]) + feedback_.current * c.fedBack;
                y = allPass(c.second, allPass(c.first, y, c.states[2]), c.states[3]);
                c.fedBack = y;
            }
            y = x * dry_.current + y * wet_.current;
            block.left[i] = y[0];
            block.right[i] = y[1];
        }
        if (model_ != Tron) c.dc = Lanes{};
        chains_ = c;
    }

    // Sets the coefficients on their way to where the LFO stands now.
    void moveCorners(Chains& c) {
        phaseLeft_ += lfoStep_;
        if (phaseLeft_ > 1) phaseLeft_ -= 2;
        if (rateMode_) {
            phaseRight_ += lfoStepRight_;
        } else {
            phaseOffset_.current += (phaseOffset_.target - phaseOffset_.current) * lfoStep_;
            phaseRight_ = phaseLeft_ + phaseOffset_.current;
        }
        while (phaseRight_ > 1) phaseRight_ -= 2;

        const float left = corner(std::abs(phaseLeft_)), right = corner(std::abs(phaseRight_));
        const Lanes corners{left, right, 0, 0};
        const float ratio = model_ == Vibe ? 0.03f : model_ == Ninety ? 0.39f : 1;
        c.firstStep = (corners - 1 - c.first) * (1.0f / controlPeriod);
        c.secondStep = (ratio * corners - 1 - c.second) * (1.0f / controlPeriod);
    }

    float corner(float phase) const {  // in radians per frame
        const float square = phase * phase;
        float shape = 2 * square - square * square;
        if (model_ == Tron) shape = (square - phase) * sweep_ + phase;
        if (model_ == Vibe) shape = (square - phase) * 0.3f + phase;
        return std::min(std::exp(top_ - shape * (ln100 * sweep_)), highestCorner);
    }

    Glide wet_{glides_}, dry_{glides_}, feedback_{glides_}, tronFeedback_{glides_};
    Glide phaseOffset_;           // 2 per cycle; follows at the LFO's own speed
    MutedSwitch change_{0.001f};  // to another model, which may begin with a loud transient
    int model_ = Ninety;
    bool rateMode_ = false;
    float lfoStep_ = 0, lfoStepRight_ = 0;  // per control period
    float sweep_ = 0, top_ = 0;
    float phaseLeft_ = 0, phaseRight_ = 0;  // -1..1
    int countdown_ = 1;
    Chains chains_;
};

const RegisteredModule<VintagePhaser> registered("VintagePhaser", EffectModule);

}  // namespace
}  // namespace Zov::N4
