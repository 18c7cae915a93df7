// Narrows or widens a stereo image: by the side's level in three bands, by a comb, or by all-passes that differ.
#include <array>

#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/onePole.h"
#include "framework/moduleParameterTypes.h"

namespace Zov::N4 {
namespace {

enum { Mode, Width, Low, Mid, High, Delay, LevelTrim, PanTrim };
enum { Adjust, Comb, Phase };
constexpr int bandCount = 3;

const kxParameterTypeString modeType("Adjust|Comb|Phase");
const kxParameterTypeFloat widthType(0, 200, "%.0f", "%");
const kxParameterTypeSquared delayType(0, 8, "%.1f", "ms");
const kxParameterTypedB levelType(-100, 12, "%+.1f");
const kxParameterTypePan panType;
const kxParameterTypeExp cornerType(63, 16000, nullptr, "Hz");
const kxParameterTypeWidthAllpass cornerOrOffType;

const ParameterRecord parameters[] = {
    {Mode, "Mode", 0, 0, "Mode", &modeType},
    {Width, "Width", 0, 0.5f, "Width", &widthType},
    {Low, "Low", 0, 0.5f, "Low", &widthType},
    {Mid, "Mid", 0, 0.5f, "Mid", &widthType},
    {High, "High", 0, 0.5f, "High", &widthType},
    {Delay, "Delay", 0, 0, "Delay", &delayType},
    {LevelTrim, "LevelTrim", 0, 0.5f, "Level Trim", &levelType},
    {PanTrim, "PanTrim", 0, 0.5f, "Pan Trim", &panType},
};
const ParameterRecord phaseRecords[bandCount] = {
    {Low, "Low", 0, 0.5f, "Low", &cornerType},
    {Mid, "Mid", 0, 0.5f, "Mid", &cornerOrOffType},
    {High, "High", 0, 0.5f, "High", &cornerOrOffType},
};

// Three first-order all-passes in a row.
struct AllPassChain {
    explicit AllPassChain(Glides& glides) {
        for (Glide& coefficient : coefficients) glides.add(coefficient);
    }
    float process(float x) {
        for (int stage = 0; stage < bandCount; ++stage)
            x = coefficients[stage].current * (previous[stage + 1] - x) + std::exchange(previous[stage], x);
        return previous[bandCount] = x;
    }
    std::array<Glide, bandCount> coefficients;
    std::array<float, bandCount + 1> previous{};  // the input, and what each stage made of it
};

class StereoWidth final : public N4Effect {
public:
    StereoWidth(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
        for (Glide& gain : bandGains_) glides_.add(gain);
    }

    void setParameter(int index, float value) override {
        N4Effect::setParameter(index, value);
        if (index == Mode)
            for (const int band : {Low, Mid, High}) reportAgain(band);
    }

    const ParameterRecord* getParameterInfo(int index) override {
        return index >= Low && index <= High && stepOf(Mode) == Phase ? &phaseRecords[index - Low]
                                                                      : N4Effect::getParameterInfo(index);
    }

private:
    void reset() override {
        line_.resize(static_cast<int>(sampleRate_ / 100));
        upperCorner_ = onePoleCoefficient(3600 / sampleRate_);
        lowerCorner_ = onePoleCoefficient(280 / sampleRate_);
        belowUpper_ = belowLower_ = 0;
        leftChain_.previous = rightChain_.previous = {};
    }

    void update() override {
        const float width = getParameter(Width);
        wantedMode_ = stepOf(Mode);
        combLevel_.target = 1 - 0.75f * (2 * width - width * width);  // by ear: makes up for what the comb adds
        for (int band = 0; band < bandCount; ++band) {
            const float value = getParameter(Low + band);
            bandGains_[band].target = 4 * width * value;
            leftChain_.coefficients[band].target = allPassCoefficient(value, 1);
            rightChain_.coefficients[band].target = allPassCoefficient(value, 9 * width * width + 1);
        }

        const double delay = std::max(getParameter(Delay), wantedMode_ == Comb ? 0.076f : 0);  // a comb needs some
        wantedDelay_ = std::floor(8 * delay * delay * sampleRate_ / 1000);

        const float level = getParameter(LevelTrim), pan = getParameter(PanTrim);
        const float gain = level * level * (4 - 2.3432f * std::abs(pan - 0.5f));  // the same power at the sides
        leftGain_.target = (1 - pan) * gain;
        rightGain_.target = pan * gain;
    }

    float allPassCoefficient(float value, float raised) const {
        if (value > 0.99f) return -0.999f;  // off
        const float corner = 150 * std::pow(100.0f, value) * raised / sampleRate_;
        const float tangent = std::tan(std::min(corner, 0.999f) * 1.57f);
        return (1 - tangent) / (1 + tangent);
    }

    void settle() override {
        takeMode();
        leftGain_.settle();
        rightGain_.settle();
        delay_ = wantedDelay_;
    }

    void takeMode() {
        if (std::exchange(mode_, wantedMode_) != wantedMode_) leftChain_.previous = rightChain_.previous = {};
    }

    // The mode changes while the outputs are faded out.
    void startOutputGains() {
        const auto isFaded = [](const Glide& gain) { return gain.current < 0.01f * gain.target + 1e-6f; };
        if (isFaded(leftGain_) && isFaded(rightGain_)) takeMode();
        for (Glide* gain : {&leftGain_, &rightGain_})
            gain->start(mode_ == wantedMode_ ? static_cast<float>(gain->target) : 0, controlStep_);
    }

    void render(const Block& block) override {
        startOutputGains();
        if (std::abs(wantedDelay_ - delay_) < 0.01) delay_ = wantedDelay_;
        const bool delayMoves = delay_ != wantedDelay_;
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            if (delayMoves) delay_ += (wantedDelay_ - delay_) * controlStep_ * 0.3;
            const float inLeft = block.left[i], inRight = block.right[i], mid = inLeft + inRight;
            float left, right;  // twice the level
            if (mode_ == Adjust) {
                const float side = weighBands(inLeft - inRight);
                left = mid + side;
                right = delayed(mid - side);
            } else if (mode_ == Comb) {
                const float level = combLevel_.current, echo = delayed(weighBands(mid * level));
                left = 2 * level * inLeft + echo;
                right = 2 * level * inRight - echo;
            } else {
                left = leftChain_.process(2 * inLeft + 1e-8f);
                right = delayed(rightChain_.process(2 * inRight + 1e-8f));
            }
            block.left[i] = left * leftGain_.next();
            block.right[i] = right * rightGain_.next();
        }
    }

    float weighBands(float x) {
        belowUpper_ += (x + 1e-8f - belowUpper_) * upperCorner_;
        belowLower_ += (belowUpper_ - belowLower_) * lowerCorner_;
        return belowLower_ * bandGains_[0].current + (belowUpper_ - belowLower_) * bandGains_[1].current +
               (x - belowUpper_) * bandGains_[2].current;
    }

    float delayed(float x) {
        line_.push(x);
        return line_.linear(static_cast<float>(delay_));
    }

    int mode_ = Adjust, wantedMode_ = Adjust;
    std::array<Glide, bandCount> bandGains_;
    Glide combLevel_{glides_}, leftGain_, rightGain_;
    AllPassChain leftChain_{glides_}, rightChain_{glides_};
    float upperCorner_ = 0, lowerCorner_ = 0, belowUpper_ = 0, belowLower_ = 0;
    double delay_ = 0, wantedDelay_ = 0;  // frames
    DelayRing line_;
};

const RegisteredModule<StereoWidth> registered("StereoWidth", EffectModule);

}  // namespace
}  // namespace Zov::N4
