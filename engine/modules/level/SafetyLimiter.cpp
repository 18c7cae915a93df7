// The last resort: nothing leaves above full scale, and what stays below it passes untouched and without delay.
#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/modules/level/dynamics/detector.h"

namespace Zov::N4 {
namespace {

enum { Attack, Release };

const kxParameterTypeExp attackType(0.00001f, 1, nullptr, "s"), releaseType(0.001f, 10, nullptr, "s");

const ParameterRecord parameters[] = {
    {Attack, "Attack", 0, 0.5f, "Attack", &attackType},
    {Release, "Release", 0, 0.75f, "Release", &releaseType},
};

class SafetyLimiter final : public N4Effect {
public:
    SafetyLimiter(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override { coming_.resize(maxBlockSize_); }

    void update() override {
        attackFactor_ = getParameter(Attack) < 0.01f ? 0 : std::exp(-1 / (realValue(Attack) * sampleRate_));
        release_ = followerCoefficient(realValue(Release), sampleRate_);
    }

    void settle() override { envelope_ = 0; }

    void render(const Block& block) override {
        float coming = 0;
        for (int i = block.frames - 1; i >= 0; --i) {
            block.left[i] = soundOrSilence(block.left[i]);
            block.right[i] = soundOrSilence(block.right[i]);
            const float peak = std::max(std::abs(block.left[i]) + 0.01f, std::abs(block.right[i]));
            coming_[i] = coming = std::max(peak, attackFactor_ * coming);
        }
        for (int i = 0; i < block.frames; ++i) {
            const double peak = coming_[i];
            // It falls toward just below 1, so that it gets there.
            envelope_ = peak > envelope_ ? peak : std::max(peak, envelope_ + (0.99 - envelope_) * release_);
            if (envelope_ <= 1) continue;
            block.left[i] /= static_cast<float>(envelope_);
            block.right[i] /= static_cast<float>(envelope_);
        }
    }

    std::vector<float> coming_;  // for each frame, what is left of the later peaks of its block
    float attackFactor_ = 0;
    double release_ = 1, envelope_ = 0;
};

const RegisteredModule<SafetyLimiter> registered("SafetyLimiter", EffectModule);

}  // namespace
}  // namespace Zov::N4
