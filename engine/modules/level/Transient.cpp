// Raises or lowers attacks and sustain, which it tells by followers of different speeds, whatever the level.
#include <numbers>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/StateVariable.h"
#include "engine/modules/level/dynamics/detector.h"

namespace Zov::N4 {
namespace {

enum { Attack, AttackShape, Sustain, Output, Limit, FastEnvelope, SlowEnvelope, Smooth, HighPassCutoff, Curve };

const kxParameterTypeCutBoost outputType(-20, 20);
const kxParameterTypeExp timeType(0.00001f, 0.1f, nullptr, "s");
const kxParameterTypeFloat cutoffType(0, 200, "%.0f", "Hz");

const ParameterRecord parameters[] = {
    {Attack, "Attack", 0, 0.5f, "Attack", &bipolarType},
    {AttackShape, "AttackLength", 0, 0.5f, "Attack Shape", &percentType},
    {Sustain, "Sustain", 0, 0.5f, "Sustain", &bipolarType},
    {Output, "Output", 0, 0.5f, "Output", &outputType},
    {Limit, "Limit", 0, 1, "Limit", &onOffType},
    {FastEnvelope, "FastEnv", 0, 0.5f, "Fast Env", &timeType},
    {SlowEnvelope, "SlowEnv", 0, 0.8f, "Slow Env", &timeType},
    {Smooth, "Smooth", 0, 0.8f, "Smooth", &timeType},
    {HighPassCutoff, "HPFilterCutoff", 0, 0.5f, "HP Filter", &cutoffType},
    {Curve, "Curve", 0, 0.35f, "Curve", &percentType},
};

// Two poles. Its input is the sum of two successive samples, and a last stage gives back the highs that this takes.
struct HighPass {
    float process(float x, float coefficient) {
        const float high = filter.process(x + std::exchange(previous, x + 1e-8f), coefficient, 1.5f);
        output += (high - output) * (1.9f - coefficient);
        return 0.5f * output;
    }
    StateVariable<> filter;
    float previous = 0, output = 0;
};

struct Follower {
    double next(double x) { return level += (x - level) * coefficient; }
    double coefficient = 1, level = 1e-8;
};

class Transient final : public N4Effect {
public:
    Transient(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters, FastEnvelope) {}

private:
    void reset() override {
        tailLength_ = static_cast<int>(sampleRate_);
        left_ = right_ = {};
        attackFast_ = attackSlow_ = sustainFast_ = sustainSlow_ = {};
        peak_.level = 1;
    }

    void update() override {
        attackAmount_ = 5 * (getParameter(Attack) - 0.5);
        sustainAmount_ = 10 * (getParameter(Sustain) - 0.5);
        curve_ = 0.9 * getParameter(Curve) + 0.1;
        wantedOutput_ = std::pow(10.0, realValue(Output) / 20.0);
        limiting_ = switchedOn(Limit);

        const double shape = getParameter(AttackShape);
        attackFast_.coefficient = followerCoefficient(std::exp(1.68 * shape - 6.84), sampleRate_);  // 1.1 to 5.7 ms
        attackSlow_.coefficient = followerCoefficient(std::exp(1.92 * shape - 5.52), sampleRate_);  // 4 to 27 ms
        const auto coefficient = [this](int index) {                                                // 6 µs to 1 s
            const double value = getParameter(index);
            return value < 0.001 ? 1 : followerCoefficient(std::exp(12 * value - 12), sampleRate_);
        };
        peak_.coefficient = coefficient(Smooth);
        sustainSlow_.coefficient = coefficient(SlowEnvelope);
        // Were the fast one the slower, the first sound after a gap would count as sustain, and get any gain.
        sustainFast_.coefficient = std::max(coefficient(FastEnvelope), sustainSlow_.coefficient);

        const float angle = std::numbers::pi_v<float> * realValue(HighPassCutoff) / sampleRate_;
        highPassCoefficient_ = angle - 0.0416f * angle * angle * angle;  // 2 sin(angle / 2)
    }

    void settle() override { output_ = wantedOutput_; }

    // Grows with how far one follower is ahead of the other; a negative amount lowers by the same factor.
    double gainFor(double ahead, double behind, double amount) const {
        if (ahead <= behind) return 1;
        const double ratio = ahead / behind, bent = std::min(ratio, 2 + (ratio - 2) * curve_);
        const double gain = 1 + (bent - 1) * std::abs(amount);
        return amount < 0 ? 1 / gain : gain;
    }

    void render(const Block& block) override {
        for (int i = 0; i < block.frames; ++i) {
            const float left = block.left[i], highLeft = left_.process(left, highPassCoefficient_);
            const float right = block.right[i], highRight = right_.process(right, highPassCoefficient_);

            const double level = std::max(std::abs(highLeft) + 1e-8f, std::abs(highRight));
            const double peak = peak_.level = std::max(level, peak_.next(level));
            const auto attack =
                static_cast<float>(gainFor(attackFast_.next(peak), attackSlow_.next(peak), attackAmount_) - 1);
            double sustain = gainFor(sustainSlow_.next(peak), sustainFast_.next(peak), sustainAmount_);
            // Until the fast follower has caught up, a new sound counts as sustain. One that fades stays below this.
            if (sustain > 8) sustain = std::min(sustain, 8 * std::max(1.0, sustainSlow_.level / peak));
            output_ += (wantedOutput_ - output_) * controlStep_;

            const auto gain = static_cast<float>(sustain * output_);
            block.left[i] = limited((left + attack * highLeft) * gain);
            block.right[i] = limited((right + attack * highRight) * gain);
        }
    }

    float limited(float x) const { return limiting_ ? std::clamp(x, -1.0f, 1.0f) : x; }

    HighPass left_, right_;
    float highPassCoefficient_ = 0;
    Follower peak_, attackFast_, attackSlow_, sustainFast_, sustainSlow_;
    double attackAmount_ = 0, sustainAmount_ = 0, curve_ = 1, output_ = 1, wantedOutput_ = 1;
    bool limiting_ = true;
};

const RegisteredModule<Transient> registered("Transient", EffectModule);

}  // namespace
}  // namespace Zov::N4
