// Compressor with three kinds of detector, a choice of knees, and shelves that weigh what the detector hears.
#include <array>
#include <bit>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/level/dynamics/detector.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Mode, Knee, Threshold, Ratio, Attack, Release, LowSens, HighSens, Output, Punch, Adapt, AdaptRate };
enum { Peak, Rms, Opto };
constexpr int curveKey = 13;

const kxParameterTypeString modeType("Peak|RMS|Opto");
const kxParameterTypeFloat thresholdType(-40, 0, "%.1f", "dB");
const kxParameterTypeCompressorRatio ratioType;
const kxParameterTypeExp attackType(0.00001f, 0.1f, nullptr, "s"), releaseType(0.01f, 10, nullptr, "s");
const kxParameterTypeCutBoost sensitivityType(-12, 12), outputType(-20, 20);

const ParameterRecord parameters[] = {
    {Mode, "Mode", 0, 0, "Mode", &modeType, nullptr, 2},
    {Knee, "Knee", 0, 0.5f, "Knee", &bipolarType},
    {Threshold, "Threshold", 0, 0.5f, "Threshold", &thresholdType},
    {Ratio, "Ratio", 0, 0.505f, "Ratio", &ratioType},
    {Attack, "Attack", 0, 0.5f, "Attack", &attackType},
    {Release, "Release", 0, 0.5f, "Release", &releaseType},
    {LowSens, "LowSens", 0, 0.5f, "Low Sens", &sensitivityType},
    {HighSens, "HighSens", 0, 0.5f, "High Sens", &sensitivityType},
    {Output, "Output", 0, 0.5f, "Output", &outputType},
    {Punch, "Punch", 0, 0.5f, "Punch", &percentType},
    {Adapt, "Adapt", 0, 0, "Adapt", &percentType},
    {AdaptRate, "AdaptRate", 0, 0.33f, "Adapt Rate", &percentType},
};

// Output levels for the input levels -18, -15 ... +30, in dB from the threshold.
using Curve = std::array<float, 17>;
constexpr float inputLevel(std::size_t point) {
    return 3 * static_cast<float>(point) - 18;
}

// At the highest ratio, from the softest over the hard one to one that lets loud sounds rise again.
// clang-format off
constexpr Curve knees[] = {
    {-18, -15.5f, -13.1f, -11.1f, -9,    -7.3f, -5.6f, -4.2f, -3,    -2,    -1.3f, -0.7f, -0.4f, -0.2f, 0,    0,  0},
    {-18, -15,    -12,    -9,     -6.3f, -4.2f, -2.7f, -1.4f, -0.6f, -0.2f, 0,     0,     0,     0,     0,    0,  0},
    {-18, -15,    -12,    -9,     -6,    -3,    0,     0,     0,     0,     0,     0,     0,     0,     0,    0,  0},
    {-18, -15,    -12,    -9,     -6,    -3,    0,     2.2f,  3.2f,  3,     2.1f,  1.2f,  0.7f,  0.3f,  0.2f, 0,  0},
    {-18, -15,    -12,    -9,     -6,    -3,    0,     1.8f,  2.5f,  2.5f,  2.2f,  2.8f,  4.1f,  6.3f,  9,    12, 15},
};
// clang-format on

Curve curveOf(float knee, float ratio) {
    const float place = std::clamp(knee, 0.0f, 1.0f) * 3.999f;
    const int row = static_cast<int>(place);
    Curve curve;
    for (std::size_t i = 0; i < curve.size(); ++i) {
        const float full = std::lerp(knees[row][i], knees[row + 1][i], place - static_cast<float>(row));
        curve[i] = std::lerp(inputLevel(i), full, ratio);
    }
    return curve;
}

// The curve as gains, one for each doubling of the detector's power from 2 on; the threshold lies at 128.
class GainTable {
public:
    static constexpr float highestPower = 4e9f;

    void set(const Curve& curve) {
        for (std::size_t i = 0; i < curve.size(); ++i) gains_[i] = std::exp2((curve[i] - inputLevel(i)) / 6);
        const float lastSlope = gains_[curve.size() - 1] / gains_[curve.size() - 2];
        for (std::size_t i = curve.size(); i < gains_.size(); ++i) gains_[i] = gains_[i - 1] * lastSlope;
    }

    float at(float power) const {
        if (power <= 2) return 1;
        const auto bits = std::bit_cast<std::uint32_t>(std::min(highestPower, power));
        const std::size_t below = (bits >> 23) - 128;                            // by the exponent
        const float ahead = 1 - static_cast<float>(bits & 0x7FFFFF) * 0x1p-23f;  // by the mantissa
        return gains_[below + 1] + (gains_[below] - gains_[below + 1]) * ahead * (ahead + 1) / 2;
    }

private:
    std::array<float, 32> gains_{};
};

struct Shelf {
    float amount = 0, coefficient = 0;  // what is added of the band; of the one-pole that splits it off
};

class Compressor final : public N4Effect {
public:
    Compressor(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters, Punch) {
        setParameter(Mode, getParameter(Mode));
    }

    void setParameter(int index, float value) override {
        N4Effect::setParameter(index, value);
        if (index != Mode) return;
        constexpr float punches[] = {0, 0.4f, 0.1f}, adapts[] = {0.75f, 0, 0.25f};
        const int mode = stepOf(Mode);
        N4Effect::setParameter(Punch, punches[mode]);
        N4Effect::setParameter(Adapt, adapts[mode]);
    }

    const void* getData(int key, int& length) override {
        switch (key) {
            case curveKey:
            case fourCharCode("KNEE"): return answers_.copy(key, curve(), length);
            case fourCharCode("metr"): return answers_.copy(key, meter_.read(), length);
            default: return noAnswer(length);
        }
    }

private:
    struct Bands {
        float belowLow = 0, belowHigh = 0;
    };

    Curve curve() { return curveOf(getParameter(Knee), getParameter(Ratio)); }

    void reset() override {
        gain_ = 1;
        meter_.reset();
    }

    void update() override {
        const int mode = stepOf(Mode);
        table_.set(curve());
        feedsBack_ = mode == Opto;
        smoothing_ = mode == Rms ? 1000.0 / sampleRate_ : 1;
        sensitivity_ = std::pow(10.0, 5.8 - 4.0 * getParameter(Threshold)) * (mode == Opto ? 4 : 2);

        // A time from e^shortest seconds on, times e^span at the knob's end.
        const auto coefficient = [this](int index, double shortest, double span) {
            return followerCoefficient(std::exp(shortest + span * getParameter(index)), sampleRate_);
        };
        attack_ = getParameter(Attack) < 0.01f ? 1 : coefficient(Attack, -12, 10);
        release_ = coefficient(Release, -4.5, 6.7);
        punch_ = coefficient(Punch, -8, 8);
        adaptRate_ = coefficient(AdaptRate, -10, 12);
        adapt_ = getParameter(Adapt);

        const auto shelf = [this](int index, float cutHz, float boostHz) {
            const float value = getParameter(index);
            return Shelf{4 * value * value - 1, onePoleCoefficient((value > 0.5f ? boostHz : cutHz) / sampleRate_)};
        };
        low_ = shelf(LowSens, 250, 100);
        high_ = shelf(HighSens, 800, 2500);
        weighing_ = std::abs(low_.amount) + std::abs(high_.amount) > 0.05f;
        if (!weighing_) left_ = right_ = {};

        wantedOutput_ = std::pow(10.0, realValue(Output) / 20.0);
    }

    void settle() override {
        power_ = held_ = floor_ = 0;
        left_ = right_ = {};
        output_ = wantedOutput_;
    }

    void rest(int frames) override {
        gain_ = gain_ > 0.99 ? 1 : 1 - std::pow(1 - release_, frames) * (1 - gain_);
        meter_.lowerTo(gain_);
    }

    float weighed(float x, Bands& bands) const {
        if (!weighing_) return x;
        x += 1e-8f;
        bands.belowLow += (x - bands.belowLow) * low_.coefficient;
        bands.belowHigh += (x - bands.belowHigh) * high_.coefficient;
        return x + low_.amount * bands.belowLow + high_.amount * (x - bands.belowHigh);
    }

    void render(const Block& block) override {
        double lowest = gain_;
        for (int i = 0; i < block.frames; ++i) {
            const float left = weighed(block.left[i], left_), right = weighed(block.right[i], right_);
            const float square = std::min(GainTable::highestPower, std::max(left * left, right * right));
            power_ += (square - power_) * smoothing_;
            // Peaks are held, and fall toward a share of the mean power: dense music is released less.
            floor_ += (power_ * adapt_ + 1e-8 - floor_) * adaptRate_;
            held_ = power_ > held_ ? power_ : held_ + (floor_ - held_) * punch_;

            const double wanted = table_.at(static_cast<float>(held_ * sensitivity_ * (feedsBack_ ? gain_ : 1)));
            gain_ += (wanted - gain_) * (wanted < gain_ ? attack_ : release_);
            lowest = std::min(lowest, gain_);
            output_ += (wantedOutput_ - output_) * controlStep_;

            const auto gain = static_cast<float>(gain_ * output_);
            block.left[i] *= gain;
            block.right[i] *= gain;
        }
        meter_.lowerTo(lowest);
    }

    GainTable table_;
    bool feedsBack_ = false, weighing_ = false;
    Shelf low_, high_;
    Bands left_, right_;
    double smoothing_ = 1, sensitivity_ = 1, attack_ = 1, release_ = 1, punch_ = 1, adapt_ = 0, adaptRate_ = 1;
    double power_ = 0, held_ = 0, floor_ = 0, gain_ = 1, output_ = 1, wantedOutput_ = 1;
    GainMeter meter_;
    Answers answers_;
};

const RegisteredModule<Compressor> registered("Compressor", EffectModule);

}  // namespace
}  // namespace Zov::N4
