// The chorus of a bucket-brigade pedal: one dark, swept tap. Towards full mix it moves to the right and the input to
// the left.
#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/SongLfo.h"
#include "engine/dsp/StateVariable.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Rate, Depth, Mix, ShownCount, Feedback = ShownCount };

const kxParameterTypeFloat rateType(0.4f, 3.2f, "%.2f", "Hz");
const kxParameterTypeSquared depthType(0, 10, "%.2f", "ms");

const ParameterRecord parameters[] = {
    {Rate, "Rate", 0, 0.5f, "Rate", &rateType},
    {Depth, "Depth", 0, 0.5f, "Depth", &depthType},
    {Mix, "Mix", 0, 0.5f, "Mix/Width", &percentType},
    {Feedback, "Feedback", 0, 0, "Feedback", &percentType},
};

class VintageChorus final : public N4Effect {
public:
    VintageChorus(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters, ShownCount) {}

    const void* getData(int key, int& length) override {
        if (key != fourCharCode("lfo ")) return N4Effect::getData(key, length);
        lfoLight_ = isFalling_ ? 1 : 0;
        return answer(lfoLight_, length);
    }

private:
    void reset() override {
        line_.resize(static_cast<int>(0.012f * sampleRate_) + 3);
        lfo_.restart();
        isFalling_ = false;
        sweep_ = firstPole_ = secondPole_ = 0;
        lowPass_ = {};
    }

    // All gains by ear.
    void update() override {
        lfo_.run(realValue(Rate) / sampleRate_);
        depth_.target = realValue(Depth) * 0.00098f * sampleRate_;
        const float mix = getParameter(Mix), x = getParameter(Feedback), feedback = 0.44f * (2 * x - x * x);
        feedback_.target = feedback;
        if (mix < 0.5f) {
            dryLeft_.target = dryRight_.target = 1 - 0.58f * mix;
            wetLeft_.target = wetRight_.target = (1 - feedback) * 0.435f * mix;
            fixedTap_.target = 0;
        } else {
            dryLeft_.target = 0.42f + 0.58f * mix;
            dryRight_.target = 1.42f * (1 - mix);
            wetLeft_.target = (1 - feedback) * 0.3063f * dryRight_.target;
            wetRight_.target = (1 - feedback) * (0.215f * mix + 0.11f);
            fixedTap_.target = (mix - 0.5f) * feedback;
        }
    }

    void rest(int frames) override { isFalling_ = lfo_.advance(frames) < 0; }

    void render(const Block& block) override {
        const float smoothing = 200 / sampleRate_, shortest = 0.00175f * sampleRate_;
        const int fixedDelay = static_cast<int>(0.005f * sampleRate_);
        // Keeps the corner of the four poles in about the same place, as far as they are stable.
        const float corner =
            sampleRate_ > 64000 ? 33290 / sampleRate_ + 0.029f : std::min(19051 / sampleRate_ + 0.24f, 1.11f);
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            const float triangle = std::abs(lfo_.advance());
            sweep_ += ((triangle * triangle - triangle) * 0.1f + triangle - sweep_) * smoothing;
            const float tap = readCubic(sweep_ * depth_.current + shortest) * (0.455f + 0.045f * sweep_);
            line_.advance();

            const float left = block.left[i], right = block.right[i];
            block.left[i] = left * dryLeft_.current + tap * wetLeft_.current + line_[fixedDelay] * fixedTap_.current;
            block.right[i] = right * dryRight_.current + tap * wetRight_.current;

            const float before = secondPole_;
            firstPole_ += (left + right + tap * feedback_.current + 1e-8f - firstPole_) * corner;
            secondPole_ += (firstPole_ - secondPole_) * corner;
            lowPass_.process(before + secondPole_, corner, 1.0f);
            line_[0] = lowPass_.low;
        }
        isFalling_ = lfo_.phase() < 0;
    }

    // Twice the Catmull-Rom spline, one frame behind `delay`.
    float readCubic(float delay) const {
        const int whole = static_cast<int>(delay);
        const float t = delay - static_cast<float>(whole);
        const float a = line_[whole], b = line_[whole + 1], c = line_[whole + 2], d = line_[whole + 3];
        return ((4 * c + 2 * a - (5 * b + d) + (3 * (b - c) - a + d) * t) * t + c - a) * t + 2 * b;
    }

    Glide dryLeft_{glides_}, dryRight_{glides_}, wetLeft_{glides_}, wetRight_{glides_};
    Glide fixedTap_{glides_}, feedback_{glides_}, depth_{glides_};  // depth in frames
    SongLfo lfo_;
    float sweep_ = 0, firstPole_ = 0, secondPole_ = 0;
    StateVariable<> lowPass_;
    DelayRing line_;
    Relaxed<bool> isFalling_ = false;  // for the light
    float lfoLight_ = 0;
};

const RegisteredModule<VintageChorus> registered("VintageChorus", EffectModule);

}  // namespace
}  // namespace Zov::N4
