// A reverb that costs little: six all-passes smear the sum of both inputs, and four lines that feed each other ring on.
#include <array>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/space/lines/CutFilters.h"
#include "engine/modules/space/reverb/FeedbackNetwork.h"
#include "engine/modules/space/reverb/MutedGain.h"

namespace Zov::N4 {
namespace {

enum { PreDelay, RevTime, LowCut, HighCut, Damping, Size, Width, Mix };

const kxParameterTypeSquared preDelayType(0, 250, "%.0f", "ms");
const kxParameterTypeSquared timeType(0.5f, 10, "%.1f", "s");

const ParameterRecord parameters[] = {
    {PreDelay, "PreDelay", 0, 0, "Pre-Delay", &preDelayType}, {RevTime, "RevTime", 0, 0.5f, "Time", &timeType},
    {LowCut, "LowCut", 0, 0.5f, "Low Cut", &lowCutType},      {HighCut, "HighCut", 0, 0.75f, "High Cut", &highCutType},
    {Damping, "Damping", 0, 0.75f, "Damping", &highCutType},  {Size, "Size", 0, 1, "Size", &percentType},
    {Width, "Width", 0, 0.5f, "Width", &percentType},         {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
};

constexpr int stageCount = 6;
constexpr float stageLengths[stageCount] = {0.1706f, 0.2586f, 0.3344f, 0.4271f, 0.7309f, 1};  // of the longest

class EconomyReverb final : public N4Effect {
public:
    EconomyReverb(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override {
        tailLength_ = framesOf(0.5f);
        line_.resize(framesOf(0.5f));
        network_.resize(framesOf(0.2f));
        filters_ = {};
        updateTaps();
    }

    void update() override {
        if (preDelay_.moved(getParameter(PreDelay))) wet_.change.request(framesOf(0.2f));
        if (size_.moved(getParameter(Size))) wet_.change.request(framesOf(0.5f));

        feedback_ = 1 - std::exp(-2.5f * getParameter(RevTime));
        const float longer = ((feedback_ - feedback_ * feedback_) * 0.5f + feedback_) * 0.5f;  // by ear
        coefficients_ = {0.5f, 0.5f, 0.5f, 0.5f, longer + 0.35f, longer + 0.3f};
        lowCut_ = lowCutCoefficient(getParameter(LowCut), sampleRate_);
        highCut_ = highCutCoefficient(getParameter(HighCut), sampleRate_);
        damping_ = highCutCoefficient(getParameter(Damping), sampleRate_);

        const float width = getParameter(Width), mix = getParameter(Mix);
        cross_.target = 0.5f - 0.5f * width;
        dry_.target = 1 - mix * mix;
        wet_.gain.target = (0.37f - 0.1f * width) * wetShare(mix);
    }

    void settle() override {
        if (wet_.settle()) updateTaps();
    }

    void updateTaps() {
        const float size = getParameter(Size);
        size_.settle(size);
        preDelay_.settle(getParameter(PreDelay));

        float delay = ((2 * size - size * size) * 0.54f + 0.45f) * static_cast<float>(framesOf(0.2f));
        for (int i = 0; i < stageCount; ++i)
            places_[i + 1] = places_[i] + static_cast<int>(stageLengths[i] * (0.181f * delay));
        preDelayEnd_ = places_.back() + framesOf(realValue(PreDelay) * 0.001f) + 1;

        network_.delays[0] = static_cast<int>(delay);
        for (int line = 1; line < 4; ++line) network_.delays[line] = static_cast<int>(delay *= 0.79f);
        leftTap_ = static_cast<int>(delay *= 0.72f);
        rightTap_ = static_cast<int>(delay * 0.79f);
    }

    void render(const Block& block) override {
        if (wet_.start(controlStep_, block.frames)) updateTaps();
        if (wet_.change.isMuting()) restartTail();  // it rings on unheard
        for (int i = 0; i < block.frames; ++i) {
            float x = filters_.process(block.left[i] + block.right[i] + 1e-8f, highCut_, lowCut_) + 1e-8f;
#pragma GCC unroll 6
            for (int stage = 0; stage < stageCount; ++stage)
                x = allPassStage(x, coefficients_[stage], line_, places_[stage], places_[stage + 1]);
            line_[places_.back()] = x;
            const float diffuse = line_[preDelayEnd_];
            line_.advance();

            network_.process(diffuse, feedback_, lanes(damping_));
            const float left = network_.end(3) - network_.tap(3, leftTap_);
            const float right = network_.tap(2, rightTap_) - network_.end(2);
            const float cross = cross_.next() * (right - left), wet = wet_.gain.next(), dry = dry_.next();
            block.left[i] = wet * (diffuse + left + cross) + dry * block.left[i];
            block.right[i] = wet * (diffuse + right - cross) + dry * block.right[i];
        }
        listenToTail(block);
    }

    Glide dry_{glides_}, cross_{glides_};  // cross: what each side takes of the other
    MutedGain wet_;
    WatchedValue preDelay_, size_;
    float lowCut_ = 0, highCut_ = 1, damping_ = 1, feedback_ = 0;
    CutFilters filters_;

    DelayRing line_;  // the all-passes, each from one place to the next, then the pre-delay
    std::array<int, stageCount + 1> places_{};
    std::array<float, stageCount> coefficients_{};
    int preDelayEnd_ = 0;
    FeedbackNetwork network_;
    int leftTap_ = 0, rightTap_ = 0;
};

const RegisteredModule<EconomyReverb> registered("EconomyReverb", EffectModule);

}  // namespace
}  // namespace Zov::N4
