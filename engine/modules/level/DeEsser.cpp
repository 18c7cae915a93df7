// Holds the band above a crossover down to a threshold.
#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/TunedFilterPair.h"
#include "engine/modules/level/dynamics/detector.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Listen, Tune, Threshold, Pressure };
constexpr int meterKey = 5;

const kxParameterTypeExp tuneType(1000, 16000, nullptr, "Hz");
const kxParameterTypeFloat thresholdType(-60, 0, "%.1f", "dB"), pressureType(0, 20, "%.1f", "dB");

const ParameterRecord parameters[] = {
    {Listen, "Mode", 0, 0, "Key Listen", &onOffType},
    {Tune, "Freq", 0, 0.5f, "Tune", &tuneType},
    {Threshold, "Thresh", 0, 0.5f, "Threshold", &thresholdType},
    {Pressure, "Pressure", 0, 0, "Pressure", &pressureType},
};

class DeEsser final : public N4Effect {
public:
    DeEsser(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const void* getData(int key, int& length) override {
        return key == meterKey ? answers_.copy(key, meter_.read(), length) : noAnswer(length);
    }

private:
    void reset() override {
        attack_ = followerCoefficient(0.0001, sampleRate_);
        release_ = followerCoefficient(0.031623, sampleRate_);
        meter_.reset();
    }

    void update() override {
        listening_ = stepOf(Listen);
        position_ = 1.5f * realValue(Tune) / sampleRate_;  // at three quarters of what is shown
        sensitivity_ = std::pow(10.0f, -realValue(Threshold) / 20);
        pressure_.target = std::pow(10.0f, realValue(Pressure) / 20);
    }

    void settle() override {
        gain_ = 1;
        left_ = {};
        left_.setPosition(position_);
        right_ = left_;
    }

    void rest(int) override { meter_.lowerTo(1); }

    void render(const Block& block) override {
        for (TunedFilterPair* crossover : {&left_, &right_})
            crossover->travelTo(position_, static_cast<float>(block.frames) / sampleRate_);
        double lowest = 1;
        for (int i = 0; i < block.frames; ++i) {
            const float lowLeft = left_.process(block.left[i] + 1e-8f), highLeft = left_.highBand();
            const float lowRight = right_.process(block.right[i] + 1e-8f), highRight = right_.highBand();

            const float pressure = pressure_.next();
            const float excess = std::max(std::abs(highLeft), std::abs(highRight)) * pressure * sensitivity_;
            const double wanted = 1 / std::max(1.0f, excess);
            gain_ += (wanted - gain_) * (wanted < gain_ ? attack_ : release_);
            lowest = std::min(lowest, gain_);

            const float highGain = static_cast<float>(gain_) * pressure;
            block.left[i] = listening_ ? highLeft : lowLeft + highGain * highLeft;
            block.right[i] = listening_ ? highRight : lowRight + highGain * highRight;
        }
        meter_.lowerTo(lowest);
    }

    bool listening_ = false;
    float position_ = 0, sensitivity_ = 1;
    Glide pressure_{glides_};  // at the pace of the release, which makes up for it
    double attack_ = 1, release_ = 1, gain_ = 1;
    TunedFilterPair left_, right_;
    GainMeter meter_;
    Answers answers_;
};

const RegisteredModule<DeEsser> registered("DeEsser", EffectModule);

}  // namespace
}  // namespace Zov::N4
