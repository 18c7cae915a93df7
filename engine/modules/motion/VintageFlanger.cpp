// The flanger of an analogue pedal: one sweep for both channels, and feedback through a band-pass that clips on one
// side, so that it can sing without running away.
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/SongLfo.h"
#include "engine/dsp/StateVariable.h"
#include "engine/modules/motion/common/StereoFrame.h"

namespace Zov::N4 {
namespace {

enum { Rate, Depth, Feedback, Headroom, Mix };

const kxParameterTypeExp rateType(0.016f, 10, "%.2f", "Hz");
const kxParameterTypeFloat headroomType(-20, 0, "%.1f", "dB FS");

const ParameterRecord parameters[] = {
    {Rate, "Rate", 0, 0.5f, "Rate", &rateType},
    {Depth, "Depth", 0, 0.5f, "Depth", &percentType},
    {Feedback, "Feedback", 0, 0.5f, "Feedback", &percentType},
    {Headroom, "Headroom", 0, 0.5f, "Headroom", &headroomType},
    {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
};

class VintageFlanger final : public N4Effect {
public:
    VintageFlanger(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    void setParameter(int index, float x) override {
        if (index == Feedback) isFeedbackCapped_ = false;
        N4Effect::setParameter(index, x);
    }

    void patchDisabled() override {
        isFeedbackCapped_ = true;
        changed();
    }

private:
    void reset() override {
        line_.resize(static_cast<int>(0.015f * sampleRate_));
        lfo_.restart();
        bandPass_ = {};
        dc_ = 0;
        isFeedbackCapped_ = false;
    }

    // All laws by ear.
    void update() override {
        lfo_.run(realValue(Rate) / sampleRate_);
        const float shallow = (1 - getParameter(Depth)) * (1 - getParameter(Depth));
        shortest_ = (0.0007f * shallow + 0.0001f) * sampleRate_;
        range_ = 0.5f * (0.0135f - 0.0134f * shallow) * sampleRate_;

        const float x = getParameter(Feedback), excess = std::max(x - 0.6f, 0.0f);
        feedback_ = x > 0.91f ? 1 + 1.5f * (x - 0.91f) : 1.1f * x;
        if (isFeedbackCapped_) feedback_ = std::min(feedback_, 0.85f);
        inputGain_.target = 1 - 3.125f * excess * excess;
        floor_ = -std::exp(2.5f * getParameter(Headroom) - 4.15f);
        mix_.target = getParameter(Mix);
    }

    void settle() override { delay_ = delayAt(lfo_.phase()); }
    void rest(int frames) override { delay_ = delayAt(lfo_.advance(frames)); }

    void render(const Block& block) override {
        const float slow = 25 / sampleRate_;                         // 4 Hz
        const float corner = std::min(16000 / sampleRate_, 0.363f);  // above that the loop's gain outgrows the clipping
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            const StereoFrame x = frameAt(block, i);
            const float returned = bandPass_.band * feedback_;
            dc_ += (returned - dc_) * slow;
            line_.push(x * inputGain_.current + (returned - dc_));

            delay_ += (delayAt(lfo_.advance()) - delay_) * slow;
            const StereoFrame tap = line_.linear(delay_);
            bandPass_.band = std::max(bandPass_.band, floor_);
            bandPass_.process(tap[0] + tap[1] + 1e-8f, corner, 2.0f);
            setFrame(block, i, x + (tap - x) * mix_.current);
        }
        listenToTail(block);
    }

    float delayAt(float phase) const { return std::abs(phase) * range_ + shortest_; }

    Glide inputGain_{glides_}, mix_{glides_};
    float shortest_ = 0, range_ = 0, delay_ = 0;  // frames
    float feedback_ = 0, floor_ = 0, dc_ = 0;
    Relaxed<bool> isFeedbackCapped_ = false;  // until it is set again
    SongLfo lfo_;
    StateVariable<> bandPass_;
    DelayRingOf<StereoFrame> line_;
};

const RegisteredModule<VintageFlanger> registered("VintageFlanger", EffectModule);

}  // namespace
}  // namespace Zov::N4
