// Stereo reverb: early reflections of a room and a dense tail, blended and mixed with the input.
#include <algorithm>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/WorkBuffer.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/space/reverb/StereoEarlyReflections.h"
#include "engine/modules/space/reverb/StereoReverbNetwork.h"

namespace Zov::N4 {
namespace {

enum {
    PreDelay,
    ERGain,
    RoomSize,
    RTimeMain,
    RTimeHigh,
    RTFreqHigh,
    HighCut,
    Mix,
    InWidth,
    ERType,
    ERSpread,
    ReverbDelay,
    Density,
    Ambience,
    RTimeLow,
    RTFreqLow,
    OutWidth,
    ParameterCount
};

const kxParameterTypeSquared delayType(0, 250, "%.0f", "ms");
const kxParameterTypeBiPercent biPercentType;
const kxParameterTypeW2RevT timeType;
const kxParameterTypeExp highCrossoverType(2000, 20000, nullptr, "Hz");
const kxParameterTypeExp lowCrossoverType(20, 2000, nullptr, "Hz");
const kxParameterTypeExp highCutType(1000, 20000, nullptr, "Hz");
const kxParameterTypeString roomType(
    "Off|Booth|Club|Room|Small Chamber|Medium Chamber|Large Chamber|Small Studio|Large Studio|Scoring Stage|"
    "Philharmonic|Concert Hall|Church|Opera House|Vintage 1|Vintage 2");

const ParameterRecord parameters[] = {
    {PreDelay, "PreDelay", 0, 0, "Pre-Delay", &delayType},
    {ERGain, "ERGain", 0, 0.5f, "ER/Tail Mix", &percentType},
    {RoomSize, "RoomSize", 0, 1, "Room Size", &percentType},
    {RTimeMain, "RTimeMain", 0, 0.5f, "Rev Time", &timeType},
    {RTimeHigh, "RTimeHigh", 0, 0.5f, "Rev Time High", &biPercentType},
    {RTFreqHigh, "RTFreqHigh", 0, 0.5f, "Rev Freq High", &highCrossoverType},
    {HighCut, "HighCut", 0, 0.75f, "High Cut", &highCutType},
    {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
    {InWidth, "InWidth", 0, 0.5f, "Input Width", &biPercentType},
    {ERType, "ERType", 0, 0, "ER Type", &roomType, nullptr, 2},
    {ERSpread, "ERSpread", 0, 1, "ER Length", &percentType},
    {ReverbDelay, "ReverbDelay", 0, 0, "Reverb Delay", &delayType},
    {Density, "Density", 0, 1, "Density", &percentType},
    {Ambience, "Ambience", 0, 0, "Ambience", &percentType},
    {RTimeLow, "RTimeLow", 0, 0.5f, "Rev Time Low", &biPercentType},
    {RTFreqLow, "RTFreqLow", 0, 0.5f, "Rev Freq Low", &lowCrossoverType},
    {OutWidth, "OutWidth", 0, 0.5f, "Output Width", &biPercentType},
};
const ParameterRecord wetMix{Mix, "Mix", 0, 1, "Mix", &percentType};

constexpr int clearKey = 18;

// Between mono and wider than the input.
struct Width {
    void set(float x) {
        const float a = x - 0.49558f * (x - x * x * x);
        const float b = 0.730056f * a + 0.269944f, gain = 1 - 0.404402f * a;
        direct = (1 - blendGain(b) + blendGain(1 - b)) * gain;
        crossed = (blendGain(b) - blendGain(1 - b)) * gain;
    }
    Relaxed<float> direct = 1.0f, crossed = 0.0f;
};

class StereoReverb final : public N4Effect {
public:
    StereoReverb(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    const ParameterRecord* getParameterInfo(int index) override {
        return index == Mix && isInsertedAsSend_ ? &wetMix : N4Effect::getParameterInfo(index);
    }

    bool prepare(kxStreamInfo* stream) override {
        N4Effect::prepare(stream);
        if (stream && stream->maxBlockSize() > scratch_[0].length())
            for (WorkBuffer& buffer : scratch_) buffer.resize(stream->maxBlockSize());
        reflections_.prepare(sampleRate_);
        network_.prepare(sampleRate_);
        applyParameters();
        reflections_.applySettings();
        network_.applySettings();
        for (Glide* glide : {&dry_, &wet_, &reflectionGain_, &tailGain_}) glide->settle();
        highCutLeft_ = highCutRight_ = LowPass();
        return true;
    }

    void setParameter(int index, float x) override {
        kxDSP::setParameter(index, x);
        switch (index) {
            case PreDelay: reflections_.setPreDelay(x * x); break;
            case ReverbDelay: reflections_.setReverbDelay(x * x); break;
            case ERType: reflections_.setPattern(roomType.stepOf(x)); break;
            case ERSpread: reflections_.setLength(x); break;
            case RoomSize: network_.setRoomSize(x); break;
            case Density: network_.setDensity(x); break;
            case RTimeMain:
            case RTimeLow:
            case RTimeHigh:
                network_.setDecay(getParameter(RTimeMain), getParameter(RTimeLow), getParameter(RTimeHigh));
                break;
            case RTFreqLow: network_.setLowCrossover(lowCrossoverType.realValue(x) * 2 / sampleRate_); break;
            case RTFreqHigh: network_.setHighCrossover(highCrossoverType.realValue(x) * 2 / sampleRate_); break;
            case Ambience: network_.setAmbience(x); break;
            case HighCut: highCut_ = bilinearOnePole(highCutType.realValue(x) * 2 / sampleRate_).feedback; break;
            case Mix:
                dry_.target = blendGain(x);
                wet_.target = blendGain(1 - x);
                break;
            case ERGain:
                reflectionGain_.target = blendGain(x);
                tailGain_.target = blendGain(1 - x);
                break;
            case InWidth: inWidth_.set(x); break;
            case OutWidth: outWidth_.set(x); break;
        }
    }

    void patchDisabled() override {
        network_.setDecay(std::min(getParameter(RTimeMain), 0.7f), std::min(getParameter(RTimeLow), 0.5f),
                          std::min(getParameter(RTimeHigh), 0.5f));
    }

    bool setData(int key, const void* bytes, int length) override {
        switch (key) {
            case clearKey: clearPending_ = true; return true;
            case fourCharCode("PTFW"):
                isInsertedAsSend_ = true;
                setParameter(Mix, 1);
                return true;
        }
        return N4Effect::setData(key, bytes, length);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        if (clearPending_ && clearPending_.exchange(false)) clear();
        if (isResting(frames, flags, reflections_.isPending() || network_.isPending())) return;
        const float *inLeft = in[0] + offset, *inRight = in[1] + offset;
        float *outLeft = out[0] + offset, *outRight = out[1] + offset;
        if (frames > scratch_[0].length()) {
            std::fill_n(outLeft, frames, 0.0f);
            std::fill_n(outRight, frames, 0.0f);
            return;
        }
        float *left = scratch_[0].data(), *right = scratch_[1].data();
        float *roomLeft = scratch_[2].data(), *roomRight = scratch_[3].data();

        const float inDirect = inWidth_.direct, inCrossed = inWidth_.crossed;
        for (int i = 0; i < frames; ++i) {
            left[i] = inDirect * inLeft[i] + inCrossed * inRight[i];
            right[i] = inCrossed * inLeft[i] + inDirect * inRight[i];
        }
        const bool hasReflections = reflections_.hasReflections();
        reflections_.process({left, right}, {roomLeft, roomRight}, frames);
        network_.process(left, right, frames);

        for (Glide* glide : {&dry_, &wet_, &reflectionGain_, &tailGain_}) glide->start(controlStep_);
        if (!hasReflections) reflectionGain_.settle();
        const float highCut = highCut_, highCutGain = (1 - highCut) / 2;
        const float outDirect = outWidth_.direct, outCrossed = outWidth_.crossed;
        for (int i = 0; i < frames; ++i) {
            const float tailGain = tailGain_.next(), dry = dry_.next(), wet = wet_.next();
            float tailLeft = tailGain * left[i], tailRight = tailGain * right[i];
            if (hasReflections) {
                const float gain = reflectionGain_.next();
                tailLeft = gain * roomLeft[i] + tailLeft;
                tailRight = gain * roomRight[i] + tailRight;
            }
            const float wetLeft = highCutLeft_.process(tailLeft, highCutGain, highCut);
            const float wetRight = highCutRight_.process(tailRight, highCutGain, highCut);
            const float dryLeft = inLeft[i], dryRight = inRight[i];
            outLeft[i] = dry * dryLeft + wet * (outDirect * wetLeft + outCrossed * wetRight);
            outRight[i] = dry * dryRight + wet * (outDirect * wetRight + outCrossed * wetLeft);
        }
        if (flags & zovPlugin::ProcessFlags::InputSilent) listenToTail(outLeft, outRight, frames);
    }

private:
    struct LowPass {
        float process(float x, float gain, float feedback) {
            output = (x + input) * gain + feedback * output;
            input = x;
            return output;
        }
        float input = 0, output = 0;
    };

    void clear() {
        reflections_.clear();
        network_.clear();
        highCutLeft_ = highCutRight_ = LowPass();
    }

    StereoEarlyReflections reflections_;
    StereoReverbNetwork network_;
    WorkBuffer scratch_[4];  // left and right of the tail, then of the reflections
    Width inWidth_, outWidth_;
    Glide dry_, wet_, reflectionGain_, tailGain_;
    Relaxed<float> highCut_ = 0.0f;
    LowPass highCutLeft_, highCutRight_;
    std::atomic<bool> clearPending_{false};
    Relaxed<bool> isInsertedAsSend_ = false;
};

const RegisteredModule<StereoReverb> registered("StereoReverb", EffectModule);

}  // namespace
}  // namespace Zov::N4
