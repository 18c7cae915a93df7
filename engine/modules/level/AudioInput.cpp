// Adds the host's audio input to the patch's signal, and takes the DC out of the sum.
#include <atomic>

#include "engine/core/N4Effect.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/registry.h"
#include "engine/modules/level/dynamics/detector.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Level };
constexpr int meterKey = 2;
constexpr float audible = 1e-6f;

const kxParameterTypedB levelType(-100, 12, "%+.1f");

const ParameterRecord parameters[] = {
    {Level, "Level", 0, 0.5f, "Level", &levelType},
};

const HostInputBlock& hostInputOf(kxDSP* owner) {
    static const HostInputBlock none;
    const N4PatchContext* const context = patchContext(owner);
    return context && context->hostInput ? *context->hostInput : none;
}

class AudioInput final : public N4Effect {
public:
    AudioInput(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters), host_(hostInputOf(owner)) {}

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        const float gain = std::max(gain_.current, wantedGain());
        for (int channel = 0; channel < host_.channelCount; ++channel)
            if (gain * peakOf(host_.channels[channel] + offset, frames) > audible) restartTail();
        N4Effect::process(in, out, frames, flags, offset);
        metered_ = true;
    }

    const void* getData(int key, int& length) override {
        if (key != meterKey) return noAnswer(length);
        if (const float peak = peak_.take(); peak >= 0) shown_ = std::min(1 + 0.15f * std::log(peak + 1e-8f), 1.0f);
        return answers_.copy<float>(key, shown_, length);
    }

    void pollObserver() override {
        if (metered_.exchange(false)) report(kxObserver::DataChanged, meterKey);
        N4Effect::pollObserver();
    }

private:
    float wantedGain() { return 4 * getParameter(Level) * getParameter(Level); }

    void reset() override {
        offsets_.fill(1e-8f);
        peak_.reset();
        shown_ = 0;
    }

    void update() override { gain_.target = wantedGain(); }
    void rest(int) override { peak_.raiseTo(0); }

    void render(const Block& block) override {
        const float coefficient = 125 / sampleRate_;  // 20 Hz
        float peak = 0;
        for (int channel = 0; channel < host_.channelCount; ++channel) {
            const float* const input = host_.channels[channel] + block.offset;
            float* const samples = block.channel(channel);
            float gain = gain_.current, offset = offsets_[channel];
            for (int i = 0; i < block.frames; ++i) {
                const float added = soundOrSilence(input[i]) * (gain += gain_.step), sum = added + samples[i] + 1e-8f;
                peak = std::max(peak, std::abs(added));
                offset += (sum - offset) * coefficient;
                samples[i] = sum - offset;
            }
            offsets_[channel] = offset;
        }
        gain_.current += gain_.step * static_cast<float>(block.frames);
        peak_.raiseTo(peak);
        if (host_.channelCount > 2 && peak > audible) block.flags |= widthFlags(SurroundChannel::Count);
    }

    const HostInputBlock& host_;
    Glide gain_{glides_};
    std::array<float, SurroundChannel::Count> offsets_{};
    Meter peak_{-1};  // below 0: no block since the last read
    Relaxed<float> shown_ = 0.0f;
    std::atomic<bool> metered_ = false;
    Answers answers_;
};

const RegisteredModule<AudioInput> registered("AudioInput", EffectModule);

}  // namespace
}  // namespace Zov::N4
