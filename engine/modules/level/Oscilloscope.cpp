// Keeps the last quarter of a second for a display, whose trace ends at a rising zero crossing. The sound passes.
#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/modules/level/dynamics/detector.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

constexpr int traceKey = 0;
constexpr int mostPoints = 1000;

struct TraceRequest {
    std::int32_t pointCount, reserved;
    std::int16_t* points;  // the caller's, to be filled: lowest and highest for each
};

class Oscilloscope final : public N4Effect {
public:
    Oscilloscope(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream) {}

    bool setData(int key, const void* bytes, int length) override {
        const auto request = exactValueOf<TraceRequest>(bytes, length);
        if (key != traceKey || !request || request->pointCount < 0 || request->pointCount > mostPoints) return false;
        if (ring_.empty() || (request->pointCount > 0 && !request->points)) return false;
        draw({request->points, 2 * static_cast<std::size_t>(request->pointCount)});
        return true;
    }

private:
    void reset() override {
        ring_.assign(static_cast<std::size_t>(sampleRate_ / 4), 0.0f);
        position_ = trigger_ = 0;
        previous_ = 0;
    }

    bool isBusy() const override { return true; }

    void render(const Block& block) override {
        block.passSilence();
        const int length = static_cast<int>(ring_.size());
        int trigger = trigger_;
        for (int i = 0; i < block.frames; ++i) {
            const float sum = soundOrSilence(block.left[i] + block.right[i]);
            trigger = (previous_ <= 0) & (sum > 0) ? position_ : trigger;
            ring_[position_] = std::exchange(previous_, sum) + sum;
            if (++position_ == length) position_ = 0;
        }
        trigger_ = trigger;
    }

    // The points span 20 ms, or a frame each when that is longer, and are scaled to fill the picture.
    void draw(std::span<std::int16_t> points) const {
        const float pointsPerFrame = std::min(50 * static_cast<float>(points.size() / 2) / sampleRate_, 1.0f);
        std::vector<float> extremes(points.size());
        int position = trigger_;
        float progress = 0, peak = 0;
        for (std::size_t end = points.size(); end > 0; end -= 2) {
            float lowest = 10, highest = -10;
            for (; progress < 1; progress += pointsPerFrame) {
                lowest = std::min<float>(lowest, ring_[position]);
                highest = std::max<float>(highest, ring_[position]);
                position = (position > 0 ? position : static_cast<int>(ring_.size())) - 1;
            }
            progress -= 1;
            extremes[end - 2] = lowest;
            extremes[end - 1] = highest;
            peak = std::max({peak, std::abs(lowest), std::abs(highest)});
        }
        const float scale = peak > 1 ? 32760 / peak : 34398 / (peak + 0.05f);  // the faintest stay small
        for (std::size_t i = 0; i < points.size(); ++i) points[i] = static_cast<std::int16_t>(scale * extremes[i]);
    }

    std::vector<Relaxed<float>> ring_;  // read while it is written
    int position_ = 0;
    Relaxed<int> trigger_ = 0;
    float previous_ = 0;
};

const RegisteredModule<Oscilloscope> registered("Oscilloscope", EffectModule);

}  // namespace
}  // namespace Zov::N4
