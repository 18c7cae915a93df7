// Reverbs that no room has: a gated one that stays level and stops, and a reverse one that swells.
#include <algorithm>
#include <array>
#include <span>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/space/lines/CutFilters.h"
#include "engine/modules/space/reverb/EchoGate.h"
#include "engine/modules/space/reverb/MutedGain.h"
#include "engine/modules/space/reverb/SendMix.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { DryDelay, PreDelay, RevTime, Diffusion, LowCut, HighCut, Width, Shape, Mix };

const kxParameterTypeSquared dryDelayType(0, 1500, "%.0f", "ms");
const kxParameterTypeSquared preDelayType(0, 250, "%.0f", "ms");
const kxParameterTypeSquared timeType(0, 1000, "%.0f", "ms");
const kxParameterTypeString shapeType("Gated|Reverse");

const ParameterRecord parameters[] = {
    {DryDelay, "DryDelay", 0, 0, "Dry Delay", &dryDelayType},
    {PreDelay, "PreDelay", 0, 0, "Pre-Delay", &preDelayType},
    {RevTime, "RevTime", 0, 0.5f, "Time", &timeType},
    {Diffusion, "Diffusion", 0, 1, "Diffusion", &percentType},
    {LowCut, "LowCut", 0, 0.5f, "Low Cut", &lowCutType},
    {HighCut, "HighCut", 0, 0.75f, "High Cut", &highCutType},
    {Width, "Width", 0, 0.5f, "Width", &percentType},
    {Shape, "Shape", 0, 0, "Shape", &shapeType},
    {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
};

struct Stage {
    float length;       // times the shape's scale: frames
    float coefficient;  // at full diffusion
};
constexpr Stage gatedStages[] = {{659, 0.69f},  {971, 0.59f},  {1433, 0.49f},
                                 {2113, 0.39f}, {3119, 0.29f}, {4603, 0.19f}};
// Five stages lead into two chains of six: the body of the sound, and what sets the sides apart.
// clang-format off
constexpr Stage reverseStages[] = {
    {479, 0.69f}, {719, 0.59f}, {1069, 0.49f}, {1567, 0.39f}, {2309, 0.29f},
    {503, 0.64f}, {757, 0.54f}, {1123, 0.44f}, {1657, 0.34f}, {2447, 0.24f}, {3607, 0.14f},
    {659, 0.69f}, {967, 0.59f}, {1433, 0.49f}, {2113, 0.39f}, {3119, 0.29f}, {4603, 0.19f},
};
// clang-format on
constexpr int gatedCount = std::size(gatedStages), reverseCount = std::size(reverseStages);
constexpr int bodyStart = 5, sideStart = 11;
constexpr float gateShare = 0.716f;  // of Time; the all-passes add the rest

class NonLinearReverb final : public N4Effect {
public:
    NonLinearReverb(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const ParameterRecord* getParameterInfo(int index) override {
        return sendMix_.inPlaceOf(N4Effect::getParameterInfo(index));
    }
    bool setData(int key, const void*, int) override {
        return key == DataKey::FullyWet && sendMix_.makeFullyWet(*this);
    }

    void setParameter(int index, float x) override {
        N4Effect::setParameter(index, x);
        if (index != DryDelay) return;
        isDryDelaySet_ = true;
        changed();
    }

private:
    void reset() override {
        const int length = framesOf(1.65f);
        tailLength_ = 2 * length + 1;
        for (DelayRing* ring : {&left_, &right_, &line_}) ring->resize(length);
        gate_.resize(framesOf(gateShare));
        filters_ = {};
        softened_ = 0;
        takeDryDelay();
        retune();
        gate_.clear();
    }

    void update() override {
        if (isDryDelaySet_.exchange(false)) dry_.change.request();
        if (preDelayValue_.moved(getParameter(PreDelay))) wet_.change.request();
        if (shapeValue_.moved(getParameter(Shape))) wet_.change.request();
        if (timeValue_.moved(getParameter(RevTime))) wet_.change.request(framesOf(getParameter(RevTime) * 1.2f));

        lowCut_ = lowCutCoefficient(getParameter(LowCut), sampleRate_);
        highCut_ = highCutCoefficient(getParameter(HighCut), sampleRate_);
        diffusion_ = 0.4f + 0.6f * getParameter(Diffusion);
        const float mix = getParameter(Mix);
        dry_.gain.target = 1 - mix * mix;
        wet_.gain.target = (0.1f - 0.04f * getParameter(Width)) * wetShare(mix);
        aimWidth();
    }

    void aimWidth() { width_.target = isReverse_ ? 0.33f * getParameter(Width) : 0.5f - 0.5f * getParameter(Width); }

    void settle() override {
        if (dry_.settle()) takeDryDelay();
        if (!wet_.settle()) return;
        retune();
        gate_.clear();
        width_.settle();
    }

    void takeDryDelay() { dryDelay_ = framesOf(realValue(DryDelay) * 0.001f); }

    void retune() {
        const float time = getParameter(RevTime), shape = getParameter(Shape);
        timeValue_.settle(time);
        shapeValue_.settle(shape);
        preDelayValue_.settle(getParameter(PreDelay));
        preDelay_ = framesOf(realValue(PreDelay) * 0.001f);
        isReverse_ = shape >= 0.5f;
        aimWidth();
        if (isReverse_) {
            const float root = std::max(time, 0.04f);
            placeStages(reverseStages, root * root * sampleRate_ * (1 / 19200.f));
        } else {
            // The gate's multiplier grows with the sample rate already.
            const auto multiplier = static_cast<float>(gate_.setLength(gateShare * time * time * sampleRate_));
            placeStages(gatedStages, std::max(multiplier * std::min(sampleRate_, 48000.0f) / 480000, 0.005f));
            gate_.close(places_[gatedCount]);
        }
    }

    void placeStages(std::span<const Stage> stages, float scale) {
        for (std::size_t i = 0; i < stages.size(); ++i)
            places_[i + 1] = places_[i] + std::max(static_cast<int>(scale * stages[i].length), 1);
    }

    template <int first, int end>
    float diffuse(float x, const Stage* stages) {
#pragma GCC unroll 6
        for (int i = first; i < end; ++i)
            x = allPassStage(x, stages[i].coefficient * diffusion_, line_, places_[i], places_[i + 1]);
        return x;
    }

    EchoGate::Output gated(float x, float width) {
        const auto [left, right] = gate_.process(diffuse<0, gatedCount>(x, gatedStages));
        const float cross = width * (left - right);
        return {left - cross, right + cross};
    }

    EchoGate::Output reversed(float x, float width) {
        const float early = diffuse<0, bodyStart - 1>(x, reverseStages);
        const float lead = diffuse<bodyStart - 1, bodyStart>(early, reverseStages);
        const float body = diffuse<bodyStart, sideStart>(lead, reverseStages);
        // The first stage of the sides is no all-pass: its delay is fed from one stage earlier.
        const float direct = reverseStages[sideStart].coefficient * diffusion_ * lead;
        const float first = line_[places_[sideStart + 1]] - direct;
        line_[places_[sideStart]] = direct + early;
        const float side = width * diffuse<sideStart + 1, reverseCount>(first, reverseStages);
        return {body - side, 1.155f * (body + side)};
    }

    void render(const Block& block) override {
        if (dry_.start(controlStep_, block.frames)) takeDryDelay();
        if (wet_.start(controlStep_, block.frames)) retune();
        const float inputGain = isReverse_ ? 8 : 2;
        for (int i = 0; i < block.frames; ++i) {
            left_.push(block.left[i]);
            right_.push(block.right[i]);
            softened_ += ((left_[preDelay_] + right_[preDelay_]) * inputGain + 1e-8f - softened_) * highCut_;
            const float x = filters_.process(softened_, highCut_, lowCut_) + 1e-8f;

            const float width = width_.next(), dry = dry_.gain.next(), wet = wet_.gain.next();
            const auto [left, right] = isReverse_ ? reversed(x, width) : gated(x, width);
            line_.advance();
            block.left[i] = dry * left_[dryDelay_] + wet * left;
            block.right[i] = dry * right_[dryDelay_] + wet * right;
        }
        listenToTail(block);
    }

    MutedGain dry_, wet_;
    Glide width_{glides_};  // gated: what each side takes of the other; reverse: the gain of the sides
    WatchedValue preDelayValue_, timeValue_, shapeValue_;
    std::atomic<bool> isDryDelaySet_{false};
    SendMix sendMix_{parameters[Mix]};

    DelayRing left_, right_;
    int dryDelay_ = 0, preDelay_ = 0;
    float lowCut_ = 0, highCut_ = 1, diffusion_ = 1;
    float softened_ = 0;  // the high cut has a second pole
    CutFilters filters_;
    bool isReverse_ = false;
    DelayRing line_;  // the all-passes, each from one place to the next
    std::array<int, reverseCount + 1> places_{};
    EchoGate gate_;
};

const RegisteredModule<NonLinearReverb> registered("NonLinearReverb", EffectModule);

}  // namespace
}  // namespace Zov::N4
