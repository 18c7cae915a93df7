// Equaliser of two cuts, two shelves that can be bells, and two bells; for two channels or for five.
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/N4Patch.h"
#include "engine/core/registry.h"
#include "engine/dsp/EQBand.h"
#include "engine/dsp/Meter.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

// clang-format off
enum {
    LowCutFreq, LowCutType, LowCutIn,
    LowFreq, LowGain, LowQ, LowType, LowIn,
    LowMidFreq, LowMidGain, LowMidQ, LowMidIn,
    HighMidFreq, HighMidGain, HighMidQ, HighMidIn,
    HighFreq, HighGain, HighQ, HighType, HighIn,
    HighCutFreq, HighCutType, HighCutIn,
    Gain, ParameterCount
};
// clang-format on

enum Key {
    CurveLength = 26,  // int32; a curve has one point less
    Curve = 27,        // floats: dB from 20 Hz to 20 kHz in equal ratios, without the output gain
    SetCurve = 28,     // the same for the values as they were set, not as they are modulated
    LeftMeter = fourCharCode("omtl"),
    RightMeter = fourCharCode("omtr"),
};

const kxParameterTypeExp lowCutType(20, 8000, nullptr, "Hz"), lowType(20, 1000, nullptr, "Hz");
const kxParameterTypeExp lowMidType(40, 8000, nullptr, "Hz"), highMidType(120, 16000, nullptr, "Hz");
const kxParameterTypeExp highType(1200, 20000, nullptr, "Hz"), highCutType(120, 20000, nullptr, "Hz");
const kxParameterTypeCutBoost shelfGainType(-12, 12), bellGainType(-18, 18), outputType(-20, 20);
const kxParameterTypeExp shelfQType(0.4f, 2, "%.2f"), bellQType(0.4f, 10, "%.2f");
const kxParameterTypeString slopeType("6 dB|12 dB|18 dB|24 dB"), inType("Out|In"), shapeType("Shelf|Bell");

const ParameterRecord parameters[] = {
    {LowCutFreq, "LowCutFreq", 0, 0, "Low Cut Freq", &lowCutType},
    {LowCutType, "LowCutType", 0, 0.4f, "Low Cut Type", &slopeType, nullptr, 2},
    {LowCutIn, "LowCutIn", 0, 0, "Low Cut", &inType},
    {LowFreq, "LowFreq", 0, 0.4114f, "Low Freq", &lowType},
    {LowGain, "LowGain", 0, 0.5f, "Low Gain", &shelfGainType},
    {LowQ, "LowQ", 0, 0.57f, "Low Q", &shelfQType},
    {LowType, "LowType", 0, 0, "Low Type", &shapeType, nullptr, 2},
    {LowIn, "LowIn", 0, 1, "Low", &inType},
    {LowMidFreq, "LowMidFreq", 0, 0.3038f, "Low Mid Freq", &lowMidType},
    {LowMidGain, "LowMidGain", 0, 0.5f, "Low Mid Gain", &bellGainType},
    {LowMidQ, "LowMidQ", 0, 0.2839f, "Low Mid Q", &bellQType},
    {LowMidIn, "LowMidIn", 0, 1, "Low Mid", &inType},
    {HighMidFreq, "HighMidFreq", 0, 0.575f, "High Mid Freq", &highMidType},
    {HighMidGain, "HighMidGain", 0, 0.5f, "High Mid Gain", &bellGainType},
    {HighMidQ, "HighMidQ", 0, 0.2839f, "High Mid Q", &bellQType},
    {HighMidIn, "HighMidIn", 0, 1, "High Mid", &inType},
    {HighFreq, "HighFreq", 0, 0.5721f, "High Freq", &highType},
    {HighGain, "HighGain", 0, 0.5f, "High Gain", &shelfGainType},
    {HighQ, "HighQ", 0, 0.57f, "High Q", &shelfQType},
    {HighType, "HighType", 0, 0, "High Type", &shapeType, nullptr, 2},
    {HighIn, "HighIn", 0, 1, "High", &inType},
    {HighCutFreq, "HighCutFreq", 0, 1, "High Cut Freq", &highCutType},
    {HighCutType, "HighCutType", 0, 0.4f, "High Cut Type", &slopeType, nullptr, 2},
    {HighCutIn, "HighCutIn", 0, 0, "High Cut", &inType},
    {Gain, "Gain", 0, 0.5f, "Output", &outputType},
};

// While the outer bands are bells.
const ParameterRecord bellParameters[] = {
    {LowGain, "LowGain", 0, 0.5f, "Low Gain", &bellGainType},
    {LowQ, "LowQ", 0, 0.57f, "Low Q", &bellQType},
    {HighGain, "HighGain", 0, 0.5f, "High Gain", &bellGainType},
    {HighQ, "HighQ", 0, 0.57f, "High Q", &bellQType},
};

using Values = std::array<float, ParameterCount>;
using Bands = std::array<EQBand, 8>;  // from low to high; a cut takes two

// The parameters of a section follow its frequency, in the order of the table.
void design(Bands& bands, const Values& values, float sampleRate) {
    const auto position = [&](int index) { return 2 * parameters[index].type->realValue(values[index]) / sampleRate; };
    const auto cut = [&](int band, int frequency, EQBand::Type firstOrder, EQBand::Type secondOrder) {
        // Butterworth filters, but for the third, which is a little rounder.
        constexpr float widths[4][2] = {{1.414f, 1.414f}, {1.414f, 1.414f}, {1.414f, 1.111f}, {1.847759f, 0.765367f}};
        const int order = slopeType.stepOf(values[frequency + 1]) + 1;
        const bool in = values[frequency + 2] >= 0.5f;
        bands[band].design(position(frequency), widths[order - 1][0], 0, order % 2 ? firstOrder : secondOrder, in);
        bands[band + 1].design(position(frequency), widths[order - 1][1], 0, secondOrder, in && order > 2);
    };
    const auto boost = [&](int band, int frequency, int in, EQBand::Type type) {
        const bool isBell = type == EQBand::Bell;
        const float gain = (isBell ? bellGainType : shelfGainType).realValue(values[frequency + 1]);
        const float q = (isBell ? bellQType : shelfQType).realValue(values[frequency + 2]);
        bands[band].design(position(frequency), 1 / q, gain, type, values[in] >= 0.5f);
    };
    cut(0, LowCutFreq, EQBand::HighPass1, EQBand::HighPass2);
    boost(2, LowFreq, LowIn, shapeType.stepOf(values[LowType]) ? EQBand::Bell : EQBand::LowShelf);
    boost(3, LowMidFreq, LowMidIn, EQBand::Bell);
    boost(4, HighMidFreq, HighMidIn, EQBand::Bell);
    boost(5, HighFreq, HighIn, shapeType.stepOf(values[HighType]) ? EQBand::Bell : EQBand::HighShelf);
    cut(6, HighCutFreq, EQBand::LowPass1, EQBand::LowPass2);
}

// With bands of its own, since those that sound belong to the audio thread.
std::vector<float> computeEQResponseCurve(const Values& values, float sampleRate, int points) {
    Bands bands;
    for (EQBand& band : bands) band.init(sampleRate);
    design(bands, values, sampleRate);

    const double highest = std::min(0.4995 * sampleRate, 20000.0), lowest = std::min(highest, 20.0);
    const double ratio = std::pow(highest / lowest, 1.0 / std::max(points, 10));
    std::vector<float> curve;
    for (double frequency = 2 * lowest / sampleRate; std::ssize(curve) < points; frequency *= ratio) {
        double magnitude = 1;
        for (const EQBand& band : bands) magnitude *= band.magnitude(frequency);
        curve.push_back(static_cast<float>(20 * std::log10(std::max(magnitude, 1e-15))));
    }
    return curve;
}

class Equaliser : public N4Effect {
public:
    Equaliser(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const ParameterRecord* getParameterInfo(int index) override {
        for (const ParameterRecord& bell : bellParameters)
            if (bell.index == index && stepOf(index < LowType ? LowType : HighType)) return &bell;
        return N4Effect::getParameterInfo(index);
    }

    void setParameter(int index, float x) override {
        N4Effect::setParameter(index, x);
        if (index != LowType && index != HighType) return;
        reportAgain(index == LowType ? LowGain : HighGain);
        reportAgain(index == LowType ? LowQ : HighQ);
    }

    bool setData(int key, const void* bytes, int length) override {
        const int points = valueOf<std::int32_t>(bytes, length).value_or(0);
        if (key != CurveLength || points < 1 || points > longestCurve) return false;
        curveLength_ = points;
        return true;
    }

    const void* getData(int key, int& length) override {
        if (key == CurveLength) return answer(curveLength_, length);
        return key == Curve ? answerCurve(key, values(), length) : noAnswer(length);
    }

protected:
    Values values() {
        Values values;
        for (int i = 0; i < ParameterCount; ++i) values[i] = getParameter(i);
        return values;
    }

    const void* answerCurve(int key, const Values& values, int& length) {
        return answers_.copy(key, computeEQResponseCurve(values, sampleRate_, curveLength_ - 1), length);
    }

    void settle() override {
        gain_.settle();
        for (EQBand& band : bands_) band.settle();
    }

    void filter(const Block& block, int count) {
        std::array<float*, EQBand::maxChannels> channels{};
        for (int i = 0; i < count; ++i) channels[i] = block.channel(i);
        gain_.process(channels.data(), count, block.frames);
        EQBand::process(bands_, channels.data(), count, block.frames);
    }

    Answers answers_;

private:
    static constexpr int longestCurve = 512;

    void reset() override {
        gain_.init(sampleRate_);
        for (EQBand& band : bands_) band.init(sampleRate_);
    }

    void update() override {
        gain_.setGain(realValue(Gain));
        design(bands_, values(), sampleRate_);
    }

    bool isBusy() const override { return gain_.isMoving() || std::ranges::any_of(bands_, &EQBand::isMoving); }

    EQGain gain_;
    Bands bands_;
    std::int32_t curveLength_ = longestCurve;
};

class ParametricEQ final : public Equaliser {
public:
    using Equaliser::Equaliser;

    const void* getData(int key, int& length) override {
        switch (key) {
            case SetCurve:
                if (const int part = patch() ? patch()->partIndex(this) : -1; part >= 0)
                    return answerCurve(key, valuesAsSet(*patch(), part), length);
                [[fallthrough]];
            case LeftMeter:
            case RightMeter:
                metering_ = true;
                return answers_.copy(key, outputMeterPosition(peaks_[key == RightMeter].take(0.5f)), length);
            default: return Equaliser::getData(key, length);
        }
    }

private:
    // Switches and lists count as they are.
    Values valuesAsSet(const kxPartHost& host, int part) {
        Values set = values();
        for (int i = 0; i < Gain; ++i)
            if (parameters[i].type->getStepCount() == 0) set[i] = host.partParameterValue(part, i);
        return set;
    }

    void settle() override {
        Equaliser::settle();
        for (Meter& peak : peaks_) peak.reset();
    }

    void render(const Block& block) override {
        filter(block, 2);
        if (!metering_) return;
        peaks_[0].raiseTo(peakOf(block.left, block.frames));
        peaks_[1].raiseTo(peakOf(block.right, block.frames));
    }

    Relaxed<bool> metering_ = false;  // since the first read
    Meter peaks_[2] = {Meter(), Meter()};
};

// All but the low-frequency channel and the extra sides.
class SurroundParametricEQ final : public Equaliser {
public:
    using Equaliser::Equaliser;

private:
    void render(const Block& block) override {
        using namespace zovPlugin;
        filter(block, 5);
        if (block.isInputSilent()) block.flags |= ProcessFlags::SurroundSides | ProcessFlags::Centre;  // they ring too
    }
};

const RegisteredModule<ParametricEQ> stereo("ParametricEQ", EffectModule);
const RegisteredModule<SurroundParametricEQ> surround("SurroundParametricEQ", EffectModule);

}  // namespace
}  // namespace Zov::N4
