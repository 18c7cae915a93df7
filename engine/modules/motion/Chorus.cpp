// Stereo chorus: both channels feed one short delay line, and one swept tap for each output reads it.
#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/sines.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Rate, Depth, PreDelay, Feedback, LfoWave, LfoPhase, Mix, ParameterCount };

const kxParameterTypeLfoRate rateType(0.01f, 10);
const kxParameterTypeSquared timeType(0, 24, "%.2f", "ms");
const kxParameterTypeString waveType("Tri|Sine");
const kxParameterTypeFloat phaseType(-180, 180, "%+.0f", "deg");

const ParameterRecord parameters[] = {
    {Rate, "Rate", 0, 0.5f, "Rate", &rateType},          {Depth, "Depth", 0, 0.25f, "Depth", &timeType},
    {PreDelay, "PreDelay", 0, 0.5f, "Delay", &timeType}, {Feedback, "Feedback", 0, 0, "Feedback", &percentType},
    {LfoWave, "LfoWave", 0, 1, "LFO Wave", &waveType},   {LfoPhase, "LfoPhase", 0, 0.75f, "Offset", &phaseType},
    {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
};

class Chorus final : public N4Effect {
public:
    Chorus(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const void* getData(int key, int& length) override {
        if (key != fourCharCode("lfo ")) return N4Effect::getData(key, length);
        lfoLight_ = tapPhase_ > 1 ? 1 : 0;
        return answer(lfoLight_, length);
    }

private:
    void reset() override {
        line_.resize(static_cast<int>(0.05f * sampleRate_));
        left_ = right_ = lfoPhase_ = 0;
        tapPhase_ = 0;
    }

    void update() override {
        const float mix = getParameter(Mix);
        lfoStep_ = realValue(Rate) * 2 / sampleRate_;
        sine_ = stepOf(LfoWave) != 0;
        phaseOffset_.target = 2 * getParameter(LfoPhase) + 1;
        depth_.target = realValue(Depth) * 0.001f * sampleRate_;
        preDelay_.target = realValue(PreDelay) * 0.001f * sampleRate_;
        feedback_.target = mix < 0.01f ? 0 : getParameter(Feedback) * 0.245f;  // four reads come back: 0.98 in all
        dry_.target = 1 - mix * mix;
        wet_.target = 0.5f * mix - 0.25f * mix * mix;
    }

    void fadeIn() override { wet_.current = feedback_.current = 0; }

    void render(const Block& block) override {
        float phase = 0;
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            lfoPhase_ += lfoStep_;
            phase = wrapped(lfoPhase_ + phaseOffset_.current);
            lfoPhase_ = wrapped(lfoPhase_);
            const float tapLeft = readTap(phase), tapRight = readTap(wrapped(phase + phaseOffset_.current));
            left_ += highLift * (tapLeft - left_);
            right_ += highLift * (tapRight - right_);

            const float inLeft = block.left[i], inRight = block.right[i];
            line_.push((tapLeft + tapRight) * feedback_.current + (inLeft + inRight) * wet_.current + 1e-8f);
            block.left[i] = inLeft * dry_.current + left_;
            block.right[i] = inRight * dry_.current + right_;
        }
        tapPhase_ = phase;
        listenToTail(block);
    }

    static float wrapped(float phase) {  // a cycle is 2 long
        while (phase > 2) phase -= 2;
        return phase;
    }

    float readTap(float phase) const {
        float shape = phase > 1 ? 2 - phase : phase;
        if (sine_) shape = smoothStep(shape);
        return readRingInterpolated(line_, depth_.current * shape + preDelay_.current, 0.5f);
    }

    static constexpr float highLift = 1.46f;  // by ear: gives back the highs that reading between frames takes

    Glide dry_{glides_}, wet_{glides_}, feedback_{glides_}, phaseOffset_{glides_};
    Glide depth_{glides_, 0.5f}, preDelay_{glides_, 0.25f};  // frames; slower, since they bend the pitch
    float lfoStep_ = 0, lfoPhase_ = 0, left_ = 0, right_ = 0;
    bool sine_ = true;
    DelayRing line_;
    Relaxed<float> tapPhase_ = 0.0f;  // for the light
    float lfoLight_ = 0;
};

const RegisteredModule<Chorus> registered("Chorus", EffectModule);

}  // namespace
}  // namespace Zov::N4
