// Stereo reverb: early reflections of a room and a dense tail, blended and mixed with the input.
#include <algorithm>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/WorkBuffer.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/space/reverb/StereoEarlyReflections.h"
#include "engine/modules/space/reverb/StereoReverbNetwork.h"
#include "framework/keyedData.h"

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
    {RTimeHigh, "RTimeHigh", 0, 0.5f, "Rev Time High", &bipolarType},
    {RTFreqHigh, "RTFreqHigh", 0, 0.5f, "Rev Freq High", &highCrossoverType},
    {HighCut, "HighCut", 0, 0.75f, "High Cut", &highCutType},
    {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
    {InWidth, "InWidth", 0, 0.5f, "Input Width", &bipolarType},
    {ERType, "ERType", 0, 0, "ER Type", &roomType, nullptr, 2},
    {ERSpread, "ERSpread", 0, 1, "ER Length", &percentType},
    {ReverbDelay, "ReverbDelay", 0, 0, "Reverb Delay", &delayType},
    {Density, "Density", 0, 1, "Density", &percentType},
    {Ambience, "Ambience", 0, 0, "Ambience", &percentType},
    {RTimeLow, "RTimeLow", 0, 0.5f, "Rev Time Low", &bipolarType},
    {RTFreqLow, "RTFreqLow", 0, 0.5f, "Rev Freq Low", &lowCrossoverType},
    {OutWidth, "OutWidth", 0, 0.5f, "Output Width", &bipolarType},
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
    float direct = 1, crossed = 0;
};

class StereoReverb final : public N4Effect {
public:
    StereoReverb(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const ParameterRecord* getParameterInfo(int index) override {
        return index == Mix && isInsertedAsSend_ ? &wetMix : N4Effect::getParameterInfo(index);
    }

    void setParameter(int index, float x) override {
        if (index == RTimeMain || index == RTimeLow || index == RTimeHigh) isDecayCapped_ = false;
        N4Effect::setParameter(index, x);
    }

    void patchDisabled() override {
        isDecayCapped_ = true;
        changed();
    }

    bool setData(int key, const void* bytes, int length) override {
        switch (key) {
            case clearKey: clearPending_ = true; return true;
            case DataKey::FullyWet:
                isInsertedAsSend_ = true;
                setParameter(Mix, 1);
                return true;
        }
        return N4Effect::setData(key, bytes, length);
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

    void reset() override {
        for (WorkBuffer& buffer : scratch_) buffer.resize(maxBlockSize_);
        reflections_.prepare(sampleRate_);
        network_.prepare(sampleRate_);
        highCutLeft_ = highCutRight_ = LowPass();
        isDecayCapped_ = false;
        update();
        reflections_.applySettings();
        network_.applySettings();
    }

    void update() override {
        const auto squared = [this](int index) { return getParameter(index) * getParameter(index); };
        reflections_.setPreDelay(squared(PreDelay));
        reflections_.setReverbDelay(squared(ReverbDelay));
        reflections_.setPattern(stepOf(ERType));
        reflections_.setLength(getParameter(ERSpread));

        const auto decay = [this](int index, float cap) {
            return std::min(getParameter(index), isDecayCapped_ ? cap : 1);
        };
        network_.setDecay(decay(RTimeMain, 0.7f), decay(RTimeLow, 0.5f), decay(RTimeHigh, 0.5f));
        network_.setRoomSize(getParameter(RoomSize));
        network_.setDensity(getParameter(Density));
        network_.setLowCrossover(realValue(RTFreqLow) * 2 / sampleRate_);
        network_.setHighCrossover(realValue(RTFreqHigh) * 2 / sampleRate_);
        network_.setAmbience(getParameter(Ambience));

        highCut_ = bilinearOnePole(realValue(HighCut) * 2 / sampleRate_).feedback;
        dry_.target = blendGain(getParameter(Mix));
        wet_.target = blendGain(1 - getParameter(Mix));
        reflectionGain_.target = blendGain(getParameter(ERGain));
        tailGain_.target = blendGain(1 - getParameter(ERGain));
        inWidth_.set(getParameter(InWidth));
        outWidth_.set(getParameter(OutWidth));
    }

    bool isBusy() const override { return reflections_.isPending() || network_.isPending(); }

    void render(const Block& block) override {
        if (clearPending_ && clearPending_.exchange(false)) clear();
        const int frames = block.frames;
        if (frames > scratch_[0].length()) {
            std::fill_n(block.left, frames, 0.0f);
            std::fill_n(block.right, frames, 0.0f);
            return;
        }
        float *left = scratch_[0].data(), *right = scratch_[1].data();
        float *roomLeft = scratch_[2].data(), *roomRight = scratch_[3].data();

        const float inDirect = inWidth_.direct, inCrossed = inWidth_.crossed;
        for (int i = 0; i < frames; ++i) {
            left[i] = inDirect * block.left[i] + inCrossed * block.right[i];
            right[i] = inCrossed * block.left[i] + inDirect * block.right[i];
        }
        const bool hasReflections = reflections_.hasReflections();
        reflections_.process({left, right}, {roomLeft, roomRight}, frames);
        network_.process(left, right, frames);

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
            const float dryLeft = block.left[i], dryRight = block.right[i];
            block.left[i] = dry * dryLeft + wet * (outDirect * wetLeft + outCrossed * wetRight);
            block.right[i] = dry * dryRight + wet * (outDirect * wetRight + outCrossed * wetLeft);
        }
        setLongestPath(reflections_.longestPath() + network_.longestPath());
        listenToTail(block);
    }

    void clear() {
        reflections_.clear();
        network_.clear();
        highCutLeft_ = highCutRight_ = LowPass();
    }

    StereoEarlyReflections reflections_;
    StereoReverbNetwork network_;
    WorkBuffer scratch_[4];  // left and right of the tail, then of the reflections
    Width inWidth_, outWidth_;
    Glide dry_{glides_}, wet_{glides_}, reflectionGain_{glides_}, tailGain_{glides_};
    float highCut_ = 0;
    LowPass highCutLeft_, highCutRight_;
    std::atomic<bool> clearPending_{false};
    Relaxed<bool> isInsertedAsSend_ = false, isDecayCapped_ = false;
};

const RegisteredModule<StereoReverb> registered("StereoReverb", EffectModule);

}  // namespace
}  // namespace Zov::N4
