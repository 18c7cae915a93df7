// The ensemble of a string machine: three voices on one line, each with a slow sweep and a fast shimmer.
#include <array>
#include <numbers>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/MovingTap.h"
#include "engine/dsp/SongLfo.h"
#include "engine/modules/motion/common/curves.h"

namespace Zov::N4 {
namespace {

enum { Rate, Depth, Delay, Shimmer, Width, Mix };

const kxParameterTypeLfoRate rateType(0.01f, 10);
const kxParameterTypeSquared timeType(0, 24, "%.2f", "ms");

const ParameterRecord parameters[] = {
    {Rate, "Rate", 0, 0.5f, "Rate", &rateType},    {Depth, "Depth", 0, 0.5f, "Depth", &timeType},
    {Delay, "Delay", 0, 0, "Delay", &timeType},    {Shimmer, "Shimmer", 0, 0.5f, "Shimmer", &percentType},
    {Width, "Width", 0, 1, "Width", &percentType}, {Mix, "Mix", 0, 0.75f, "Mix", &percentType},
};

constexpr int controlPeriod = 64;  // frames

// By ear: no two voices move alike.
constexpr struct Layout {
    float phaseOffset, centre, shimmerRate, delayShare;  // the centre in depths, the rate in multiples of the LFO's
} layouts[] = {{0, 0.45f, 5, 1}, {0.64f, 0.40f, 6, 0.9f}, {1.27f, 0.35f, 7, 1.1f}};

class Ensemble final : public N4Effect {
public:
    Ensemble(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override {
        line_.resize(static_cast<int>(0.05f * sampleRate_));
        voices_.fill(MovingTap(100));
        lfo_.restart();
        untilControl_ = 0;
    }

    void update() override {
        lfo_.run(realValue(Rate) / sampleRate_);
        depth_.target = realValue(Depth) * 0.001f * sampleRate_;
        delay_.target = realValue(Delay) * 0.001f * sampleRate_ + 0.001f;
        shimmer_.target = 0.1f * getParameter(Shimmer);
        width_.target = 1.5f * getParameter(Width);
        dry_.target = dryGain(getParameter(Mix));
        wet_.target = 0.15f * wetGain(getParameter(Mix));
    }

    void settle() override {
        for (Glide* glide : {&depth_, &delay_, &shimmer_}) glide->settle();
    }
    void fadeIn() override { wet_.current = 0; }

    void render(const Block& block) override {
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            if (untilControl_-- == 0) {
                untilControl_ = controlPeriod - 1;
                aimVoices();
            }
            const float first = read(voices_[0]), second = read(voices_[1]);
            const float sum = first + second + read(voices_[2]), spread = (first - second) * width_.current;
            const float left = block.left[i], right = block.right[i];
            line_.push((left + right) * wet_.current + 1e-8f + 0.2f * sum);
            block.left[i] = left * dry_.current + sum + spread;
            block.right[i] = right * dry_.current + sum - spread;
        }
        listenToTail(block);
    }

    float read(MovingTap& voice) const {
        const float sample = line_.linear(voice.delay());
        voice.next();
        return sample;
    }

    void aimVoices() {
        for (Glide* glide : {&depth_, &delay_, &shimmer_})
            glide->current += (glide->target - glide->current) * 10 * controlStep_;
        lfo_.advance(controlPeriod);
        for (std::size_t i = 0; i < voices_.size(); ++i) {
            const Layout& layout = layouts[i];
            const float phase = shiftedPhase(lfo_.phase(), layout.phaseOffset);
            const float fast = std::sin(layout.shimmerRate * std::numbers::pi_v<float> * phase) + 1;
            const float sweep = fast * shimmer_.current + phase * (1 - std::abs(phase)) + layout.centre;
            voices_[i].aim(sweep * depth_.current + layout.delayShare * delay_.current, controlPeriod);
        }
    }

    Glide width_{glides_}, dry_{glides_}, wet_{glides_};
    Glide depth_, delay_, shimmer_;  // move once a control period; delays in frames
    int untilControl_ = 0;
    SongLfo lfo_;
    std::array<MovingTap, std::size(layouts)> voices_;
    DelayRing line_;
};

const RegisteredModule<Ensemble> registered("Ensemble", EffectModule);

}  // namespace
}  // namespace Zov::N4
