// A rotating speaker from its impulse responses, one for each angle, added to the input.
#include <array>

#include "engine/content/Sample.h"
#include "engine/core/N4Effect.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/Noise.h"

namespace Zov::N4 {
namespace {

enum { Speed };

const ParameterRecord parameters[] = {{Speed, "Speed", 0, 0.5f, "Speed", &percentType}};

constexpr int longestResponse = 1024;  // frames
constexpr int run = 4;                 // frames that are calculated together
constexpr int historyLength = longestResponse + run;

// The newest output and the three before it, from input that stands newest first. Reading memory is what takes the
// time, and these share each look at the response.
std::array<float, run> convolve(const float* response, int length, const float* past) {
    Lanes sums[run] = {};
    int i = 0;
    for (; i + 4 <= length; i += 4) {
        const Lanes taps = loadLanes(response + i);
#pragma GCC unroll 4
        for (int age = 0; age < run; ++age) sums[age] += taps * loadLanes(past + age + i);
    }
    std::array outputs{sumOfLanes(sums[0]), sumOfLanes(sums[1]), sumOfLanes(sums[2]), sumOfLanes(sums[3])};
    for (; i < length; ++i)
        for (int age = 0; age < run; ++age) outputs[age] += response[i] * past[age + i];
    return outputs;
}

class ConvolutionLeslie final : public N4Effect {
public:
    // The file holds the responses of one turn in a row, as floats in one channel; its loop is as long as one.
    ConvolutionLeslie(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
        const N4PatchContext* const context = patchContext(owner);
        file_ = content::load(context ? context->content : nullptr, "tonewheels/leslie760.wav", context != nullptr);
        const Zone* const zone = file_ ? file_->lookup(60, 64) : nullptr;
        const Sample* const sample = zone ? zone->sample : nullptr;
        if (!sample || sample->channels != 1) return;
        const int length = sample->loopLength > 0 ? sample->loopLength : sample->frames;
        if (length > longestResponse) return;
        responses_ = sample->floats();
        length_ = length;
        angles_ = sample->frames / length;
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        if (responses_) N4Effect::process(in, out, frames, flags, offset);
    }

private:
    void reset() override {
        history_.fill(0);
        newest_ = 0;
        angle_ = 0;
        noise_.restart();
    }

    void update() override {
        const float speed = getParameter(Speed);
        angleStep_ = (angles_ + 1.0) * 10 * speed * speed / sampleRate_;
    }

    void rest(int frames) override { angle_ = std::fmod(angle_ + frames * angleStep_, angles_); }

    void render(const Block& block) override {
        for (int i = 0; i < block.frames;) {
            const auto angle = static_cast<int>(nextAngle());
            int count = 0;
            do {
                angle_ = nextAngle();
                if (--newest_ < 0) newest_ = historyLength - 1;
                history_[newest_] = history_[newest_ + historyLength] =
                    (block.left[i] + block.right[i]) * 0.1f + noise_.unit() * 1e-6f;
                ++count;
            } while (++i < block.frames && count < run && static_cast<int>(nextAngle()) == angle);

            const auto outputs = convolve(responses_ + angle * length_, length_, &history_[newest_]);
            for (int age = 0; age < count; ++age) {
                block.left[i - 1 - age] += outputs[age];
                block.right[i - 1 - age] += outputs[age];
            }
        }
    }

    double nextAngle() const {
        const double angle = angle_ + angleStep_;
        return angle < angles_ ? angle : std::fmod(angle, angles_);
    }

    content::Ref<N4ContentItem> file_;
    const float* responses_ = nullptr;  // null without a file that is of use
    int length_ = 1, angles_ = 1;
    double angle_ = 0, angleStep_ = 0;              // in responses
    std::array<float, 2 * historyLength> history_;  // newest first, and twice in a row: no read wraps
    int newest_ = 0;
    Noise noise_;
};

const RegisteredModule<ConvolutionLeslie> registered("ConvolutionLeslie", EffectModule);

}  // namespace
}  // namespace Zov::N4
