// Peak compressor with a round knee about its threshold, and make-up gain.
#include <numbers>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/level/dynamics/detector.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Threshold, Ratio, Knee, Attack, Release, Output };

const kxParameterTypeFloat thresholdType(0, -60, "%.1f", "dB"), outputType(0, 30, "%.1f", "dB");
const kxParameterTypeRatioDyn3 ratioType;
const kxParameterTypeExp attackType(0.00001f, 0.3f, nullptr, "s"), releaseType(0.005f, 4, nullptr, "s");

const ParameterRecord parameters[] = {
    {Threshold, "Threshold", 0, 0.8f, "Threshold", &thresholdType},
    {Ratio, "Ratio", 0, 0.75f, "Ratio", &ratioType},
    {Knee, "Knee", 0, 0.5f, "Knee", &percentType},
    {Attack, "Attack", 0, 0.5f, "Attack", &attackType},
    {Release, "Release", 0, 0.5f, "Release", &releaseType},
    {Output, "Output", 0, 0.5f, "Output", &outputType},
};

constexpr float bitsPerDecibel = 0.16609640f;
constexpr float lowestLevel = -12;  // bits
constexpr int glideInterval = 8;    // frames

// Levels and gains are in bits: logarithms to the base 2.
struct Curve {
    float threshold = 0, kneeWidth = 0, slope = 0, makeUp = 0;

    void approach(const Curve& goal, float share) {
        threshold += (goal.threshold - threshold) * share;
        kneeWidth += (goal.kneeWidth - kneeWidth) * share;
        slope += (goal.slope - slope) * share;
        makeUp += (goal.makeUp - makeUp) * share;
    }

    float reductionAt(float level) const {
        const float intoKnee = level - threshold + kneeWidth / 2;
        if (intoKnee <= 0) return 0;
        return slope * (intoKnee < kneeWidth ? intoKnee * intoKnee / (2 * kneeWidth) : level - threshold);
    }
};

class Dyn3Compressor final : public N4Effect {
public:
    Dyn3Compressor(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const void* getData(int key, int& length) override {
        switch (key) {
            case fourCharCode("omtl"): return answers_.copy(key, outputMeterPosition(leftPeak_.take(0.5f)), length);
            case fourCharCode("omtr"): return answers_.copy(key, outputMeterPosition(rightPeak_.take(0.5f)), length);
            case fourCharCode("rmtl"): shownReduction_ = reduction_.take(0.9f); [[fallthrough]];
            case fourCharCode("rmtr"): return answers_.copy<float>(key, shownReduction_, length);
            case fourCharCode("metr"): return answers_.copy(key, gain_.read(), length);
            default: return noAnswer(length);
        }
    }

private:
    void reset() override {
        envelope_ = 0.1;
        countdown_ = 1;
        reduction_.reset();
        shownReduction_ = 0;
        gain_.reset();
    }

    void update() override {
        const float output = getParameter(Output);
        wanted_ = {.threshold = realValue(Threshold) * bitsPerDecibel,
                   .kneeWidth = 30 * getParameter(Knee) * bitsPerDecibel,
                   .slope = 0.99f * getParameter(Ratio),
                   .makeUp = 0.4f * std::log2(output * output + 0.00233f) + 3.5f};  // by ear: 0 to 21 dB
        const auto coefficient = [this](int time) {                                 // 90 % of a step in that time
            return std::numbers::ln10 / (std::numbers::ln10 + realValue(time) * sampleRate_);
        };
        attack_ = coefficient(Attack);
        release_ = coefficient(Release);
    }

    void settle() override {
        curve_ = wanted_;
        leftPeak_.reset();
        rightPeak_.reset();
    }

    void rest(int) override {
        envelope_ = 0;
        gain_.lowerTo(1);
    }

    void render(const Block& block) override {
        float deepest = 0;
        for (int i = 0; i < block.frames; ++i) {
            if (--countdown_ == 0) {
                countdown_ = glideInterval;
                curve_.approach(wanted_, 265 / sampleRate_);  // in some 30 ms
            }
            const double rise = std::max(std::abs(block.left[i]), std::abs(block.right[i])) + 1e-10 - envelope_;
            envelope_ += rise >= 0 ? rise * attack_ : -envelope_ * release_;

            const float reduction = curve_.reductionAt(std::max(lowestLevel, std::log2(static_cast<float>(envelope_))));
            deepest = std::max(deepest, reduction);
            const float gain = std::exp2(curve_.makeUp - reduction);
            block.left[i] *= gain;
            block.right[i] *= gain;
        }
        leftPeak_.raiseTo(peakOf(block.left, block.frames));
        rightPeak_.raiseTo(peakOf(block.right, block.frames));
        reduction_.raiseTo(std::min(0.15f * deepest, 1.0f));  // 40 dB fill the meter
        gain_.lowerTo(std::exp2(-deepest));
    }

    Curve curve_, wanted_;
    int countdown_ = 1;
    double attack_ = 1, release_ = 1, envelope_ = 0;
    Meter leftPeak_, rightPeak_, reduction_;
    Relaxed<float> shownReduction_ = 0.0f;
    GainMeter gain_;
    Answers answers_;
};

const RegisteredModule<Dyn3Compressor> registered("Dyn3Compressor", EffectModule);

}  // namespace
}  // namespace Zov::N4
