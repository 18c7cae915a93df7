// Adds a tone to one channel after the other, a second each and 250 Hz higher each time, then pauses for a second.
#include "engine/core/N4Effect.h"
#include "engine/core/SurroundChannel.h"
#include "engine/core/registry.h"

namespace Zov::N4 {
namespace {

constexpr int pause = SurroundChannel::Count;  // the step after the last channel

class SurroundTester final : public N4Effect {
public:
    SurroundTester(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream) {}

private:
    void reset() override {
        step_ = stepFrames_ = 0;
        phase_ = 0;
    }

    bool isBusy() const override { return true; }

    void render(const Block& block) override {
        block.flags |= widthFlags(SurroundChannel::Count);
        stepFrames_ += block.frames;
        if (const int second = static_cast<int>(sampleRate_); stepFrames_ > second) {
            stepFrames_ -= second;
            step_ = step_ == pause ? 0 : step_ + 1;
        }
        if (step_ == pause) {
            phase_ = 0;
            return;
        }
        const float increment = static_cast<float>(step_ + 1) * 500 / sampleRate_;
        float* const channel = block.channel(step_);
        float phase = phase_;
        for (int i = 0; i < block.frames; ++i) {
            phase += increment;
            if (phase > 1) phase -= 2;
            channel[i] += (phase - phase * phase * phase) * 0.326f;  // nearly a sine, at -18 dB
        }
        phase_ = phase;
    }

    int step_ = 0, stepFrames_ = 0;
    float phase_ = 0;  // -1..1
};

const RegisteredModule<SurroundTester> registered("SurroundTester", EffectModule);

}  // namespace
}  // namespace Zov::N4
