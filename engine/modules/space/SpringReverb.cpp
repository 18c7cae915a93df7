// Spring reverb: the chirp of a spring and its echo, smeared by four all-passes, ring on in four lines.
#include <array>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/space/lines/CutFilters.h"
#include "engine/modules/space/reverb/FeedbackNetwork.h"
#include "engine/modules/space/reverb/MutedGain.h"
#include "engine/modules/space/reverb/SendMix.h"
#include "engine/modules/space/reverb/Spring.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { PreDelay, RevTime, LowCut, Diffusion, Width, Mix };

const kxParameterTypeSquared preDelayType(0, 250, "%.0f", "ms");
const kxParameterTypeExp timeType(1, 10, "%.1f", "s");

const ParameterRecord parameters[] = {
    {PreDelay, "PreDelay", 0, 0.1f, "Pre Delay", &preDelayType},
    {RevTime, "RevTime", 0, 0.6f, "Time", &timeType},
    {LowCut, "LowCut", 0, 0.5f, "Low Cut", &lowCutType},
    {Diffusion, "Diffusion", 0, 1, "Diffusion", &percentType},
    {Width, "Width", 0, 0, "Width", &percentType},
    {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
};

constexpr float lengthRatio = 0.72f;  // of each all-pass, and of each line, to the one before

class SpringReverb final : public N4Effect {
public:
    SpringReverb(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const ParameterRecord* getParameterInfo(int index) override {
        return sendMix_.inPlaceOf(N4Effect::getParameterInfo(index));
    }
    bool setData(int key, const void*, int) override {
        return key == DataKey::FullyWet && sendMix_.makeFullyWet(*this);
    }

private:
    void reset() override {
        tailLength_ = framesOf(0.65f);
        auto lineLength = static_cast<float>(framesOf(0.2f));
        float stageLength = 0.275f * lineLength;
        places_[0] = framesOf(0.29f);  // behind the longest pre-delay and its echo
        for (int i = 0; i < 4; ++i) {
            places_[i + 1] = places_[i] + static_cast<int>(stageLength);
            network_.delays[i] = static_cast<int>(lineLength);
            outputTap_ = static_cast<int>(0.05f * lineLength);  // the last one holds
            stageLength *= lengthRatio;
            lineLength *= lengthRatio;
        }
        line_.resize(places_.back());
        network_.resize(network_.delays[0]);
        spring_.prepare(sampleRate_);
        bass_ = 0;
        takePreDelay();
    }

    void update() override {
        if (preDelayValue_.moved(getParameter(PreDelay))) wet_.change.request(framesOf(0.1f));

        const float time = getParameter(RevTime), lowCut = getParameter(LowCut), diffusion = getParameter(Diffusion);
        feedback_.target = 0.4f * time + 0.5f;
        earlyDiffusion_.target = 0.5f * diffusion;
        lateDiffusion_.target = (0.15f * time + 0.25f) * (diffusion + 1);
        // A shelf: from 12 dB more below 100 Hz to nothing left below 1100 Hz.
        shelfCoefficient_.target = onePoleCoefficient((100 + 1000 * lowCut * lowCut) / sampleRate_);
        shelfGain_.target = 4 * (1 - lowCut) * (1 - lowCut) - 1;

        const float width = getParameter(Width), mix = getParameter(Mix);
        cross_.target = 0.5f - 0.5f * width;
        dry_.target = 1 - mix * mix;
        wet_.gain.target = (0.4f - 0.07f * width) * 0.5f * wetShare(mix);
    }

    void settle() override {
        if (wet_.settle()) takePreDelay();
    }

    void takePreDelay() {
        preDelayValue_.settle(getParameter(PreDelay));
        preDelay_ = framesOf(realValue(PreDelay) * 0.001f);
    }

    void render(const Block& block) override {
        if (wet_.start(controlStep_, block.frames)) takePreDelay();
        if (wet_.change.isMuting()) restartTail();  // it rings on unheard
        const int echo = preDelay_ + framesOf(0.038f);
        const float damped = onePoleCoefficient(2500 / sampleRate_);
        const Lanes damping{1, 1, damped, damped};
        for (int i = 0; i < block.frames; ++i) {
            line_.push(block.left[i] + block.right[i] + 1e-8f);
            const float chirp = spring_.process(line_[preDelay_] + 0.5f * line_[echo]);
            bass_ += (chirp - bass_) * shelfCoefficient_.current;
            const float shaped = chirp + shelfGain_.current * bass_ + 1e-8f;

            float x = shaped;
#pragma GCC unroll 4
            for (int stage = 0; stage < 4; ++stage)
                x = allPassStage(x, (stage < 2 ? earlyDiffusion_ : lateDiffusion_).current, line_, places_[stage],
                                 places_[stage + 1]);
            glides_.next();

            network_.process(0.5f * x, feedback_.current, damping);
            const float left = network_.tap(0, outputTap_), right = network_.tap(1, outputTap_);
            const float cross = cross_.current * (right - left), wet = wet_.gain.next();
            block.left[i] = wet * (shaped + left + cross) + dry_.current * block.left[i];
            block.right[i] = wet * (shaped + right - cross) + dry_.current * block.right[i];
        }
        listenToTail(block);
    }

    Glide shelfCoefficient_{glides_}, shelfGain_{glides_}, earlyDiffusion_{glides_}, lateDiffusion_{glides_};
    Glide feedback_{glides_}, dry_{glides_}, cross_{glides_};  // cross: what each side takes of the other
    MutedGain wet_{0.0001f};
    WatchedValue preDelayValue_;
    SendMix sendMix_{parameters[Mix]};

    DelayRing line_;  // the pre-delay, then the all-passes, each from one place to the next
    int preDelay_ = 0, outputTap_ = 0;
    std::array<int, 5> places_{};
    Spring spring_;
    float bass_ = 0;
    FeedbackNetwork network_;
};

const RegisteredModule<SpringReverb> registered("SpringReverb", EffectModule);

}  // namespace
}  // namespace Zov::N4
