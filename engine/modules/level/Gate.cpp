// Noise gate with hold and a key filter; with a negative range it ducks what is loud instead.
#include <array>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/StateVariable.h"
#include "engine/dsp/TunedFilterPair.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/level/dynamics/detector.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Threshold, Attack, Hold, Release, Range, Highpass, Lowpass, KeyFilter };
enum { Out, In, Listen };
enum GateState : std::int32_t { Closed, Holding, Open };
constexpr int stateKey = 9;

const kxParameterTypeFloat thresholdType(-60, 0, "%.1f", "dB");
const kxParameterTypeExp attackType(0.00001f, 1, nullptr, "s"), timeType(0.001f, 10, nullptr, "s");
const kxParameterTypeExp frequencyType(20, 20000, nullptr, "Hz");
const kxParameterTypeString keyFilterType("Out|In|Listen");

const ParameterRecord parameters[] = {
    {Threshold, "Thresh", 0, 0.5f, "Threshold", &thresholdType},
    {Attack, "Attack", 0, 0, "Attack", &attackType},
    {Hold, "Hold", 0, 0.5f, "Hold", &timeType},
    {Release, "Release", 0, 0.25f, "Release", &timeType},
    {Range, "Range", 0, 1, "Range", &bipolarType},
    {Highpass, "Highpass", 0, 0, "Highpass", &frequencyType},
    {Lowpass, "Lowpass", 0, 1, "Lowpass", &frequencyType},
    {KeyFilter, "KeyFilter", 0, 0, "Key Filter", &keyFilterType},
};

struct BandFilter {
    float process(float x, float lowPassCoefficient) {
        lowPass.process(x + 1e-8f, lowPassCoefficient, 1.0f);
        highPass.process(lowPass.low);
        return highPass.highBand();
    }
    StateVariable<> lowPass;
    TunedFilterPair highPass;
};

class Gate final : public N4Effect {
public:
    Gate(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const void* getData(int key, int& length) override {
        return key == stateKey ? answers_.copy<GateState>(key, shownState_, length) : noAnswer(length);
    }

private:
    void reset() override {
        gain_ = 0;
        holdLeft_ = 0;
        shownState_ = Closed;
    }

    void update() override {
        threshold_ = std::pow(10.0f, realValue(Threshold) / 20);
        attack_ = getParameter(Attack) < 0.001f ? 1 : followerCoefficient(realValue(Attack), sampleRate_);
        release_ = followerCoefficient(realValue(Release), sampleRate_);
        holdLength_ = static_cast<int>(realValue(Hold) * sampleRate_);
        holdLeft_ = std::min(holdLeft_, holdLength_);

        const float range = 2 * getParameter(Range) - 1, left = 1 - std::abs(range);
        const float lowered = std::max(left * left, 1e-8f);
        openGain_.target = range > 0 ? 1 : lowered;
        closedGain_.target = range > 0 ? lowered : 1;

        highPassPosition_ = 2 * realValue(Highpass) / sampleRate_;
        lowPassCoefficient_ = getParameter(Lowpass) > 0.999f ? 1 : onePoleCoefficient(realValue(Lowpass) / sampleRate_);
        keyMode_ = stepOf(KeyFilter);
        if (keyMode_ == Out) settle();
    }

    void settle() override {
        for (BandFilter& filter : keyFilters_) {
            filter = {};
            filter.highPass.setPosition(highPassPosition_);
        }
    }

    void rest(int frames) override {
        if (holdLeft_ < frames) {
            const double closed = closedGain_.current, coefficient = gain_ >= closed ? release_ : attack_;
            const double distance = (gain_ - closed) * std::pow(1 - coefficient, frames - holdLeft_);
            gain_ = std::abs(distance) < 1e-8 ? closed : closed + distance;
        }
        holdLeft_ = std::max(holdLeft_ - frames, 0);
        shownState_ = holdLeft_ > 0 ? Holding : Closed;
    }

    void render(const Block& block) override {
        for (BandFilter& filter : keyFilters_)
            filter.highPass.travelTo(highPassPosition_, static_cast<float>(block.frames) / sampleRate_);
        bool opened = false;
        for (int i = 0; i < block.frames; ++i) {
            const float left = block.left[i], right = block.right[i];
            const float keyLeft = keyMode_ == Out ? left : keyFilters_[0].process(left, lowPassCoefficient_);
            const float keyRight = keyMode_ == Out ? right : keyFilters_[1].process(right, lowPassCoefficient_);

            const bool above = std::max(std::abs(keyLeft), std::abs(keyRight)) > threshold_;
            opened |= above;
            if (above || holdLeft_ > 0) {
                holdLeft_ = above ? holdLength_ : holdLeft_ - 1;
                gain_ += (openGain_.current - gain_) * attack_;
            } else {
                gain_ += (closedGain_.current - gain_) * release_;
            }
            glides_.next();

            const auto gain = static_cast<float>(gain_);
            block.left[i] = keyMode_ == Listen ? keyLeft : gain * left;
            block.right[i] = keyMode_ == Listen ? keyRight : gain * right;
        }
        shownState_ = opened ? Open : holdLeft_ > 0 ? Holding : Closed;
    }

    float threshold_ = 0, highPassPosition_ = 0, lowPassCoefficient_ = 1;
    double attack_ = 1, release_ = 1, gain_ = 0;
    int holdLength_ = 0, holdLeft_ = 0, keyMode_ = Out;
    Glide openGain_{glides_}, closedGain_{glides_};
    std::array<BandFilter, 2> keyFilters_;
    Relaxed<GateState> shownState_ = Closed;
    Answers answers_;
};

const RegisteredModule<Gate> registered("Gate", EffectModule);

}  // namespace
}  // namespace Zov::N4
