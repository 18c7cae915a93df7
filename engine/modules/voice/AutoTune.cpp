// Pulls a voice to the nearest note of a scale: unnoticed when it takes its time, a robot when it doesn't. Mono.
#include <cmath>
#include <numbers>

#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/modules/voice/pitch/AutoTuneVoice.h"
#include "engine/modules/voice/pitch/scales.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { RetuneTime, Detection, Range, Key, Scale, Reference };

const kxParameterTypeExp retuneType(1, 1000, "%.0f", "ms");

const ParameterRecord parameters[] = {
    {RetuneTime, "RetuneTime", 0, 0.5f, "Retune Time", &retuneType},
    {Detection, "Detection", 0, 0.33f, "Detection", &detectionType},
    {Range, "Range", 0, 0.5f, "Voice Range", &voiceRangeType},
    {Key, "Key", 0, 0, "Key", &scaleKeyType},
    {Scale, "Scale", 0, 0.08f, "Scale", &scaleNameType},
    {Reference, "Reference", 0, 0.5f, "Reference", &referencePitchType},
};

// The cookbook's high shelf, 1.5 from 8 kHz on: gives back what two reads between frames take.
class HighLift {
public:
    void reset(float sampleRate) {
        const float angle = 2 * std::numbers::pi_v<float> * std::min(8000 / sampleRate, 0.49f),
                    cosine = std::cos(angle);
        const float root = std::sqrt(1.5f), sum = root + 1, difference = root - 1, width = 1.5809742f * std::sin(angle);
        const float norm = 1 / (sum - difference * cosine + width);
        b0_ = root * (sum + difference * cosine + width) * norm;
        b1_ = -2 * root * (difference + sum * cosine) * norm;
        b2_ = root * (sum + difference * cosine - width) * norm;
        a1_ = 2 * (difference - sum * cosine) * norm;
        a2_ = (sum - difference * cosine - width) * norm;
        first_ = second_ = 0;
    }

    float process(float x) {
        const float y = b0_ * x + first_;
        first_ = b1_ * x + second_ - a1_ * y;
        second_ = b2_ * x - a2_ * y;
        return y;
    }

private:
    float b0_ = 1, b1_ = 0, b2_ = 0, a1_ = 0, a2_ = 0, first_ = 0, second_ = 0;
};

class AutoTune final : public N4Effect, AutoTuneVoiceUser {
public:
    AutoTune(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const void* getData(int key, int& length) override {
        if (key != fourCharCode("tune")) return noAnswer(length);
        return answers_.copy(key, std::clamp(shownShift_ + 0.5f, 0.0f, 1.0f), length);
    }

private:
    void reset() override {
        input_.reset(sampleRate_);
        voice_.prepare(sampleRate_, *this);
        highLift_.reset(sampleRate_);
        glide_ = {};
        lastTarget_ = 0;
        shownShift_ = 0;
    }

    void update() override {
        glide_.setRetuneTime(realValue(RetuneTime));
        voice_.setDetection(stepOf(Detection));
        voice_.setRange(stepOf(Range));
        scale_ = {stepOf(Key), stepOf(Scale)};
        reference_ = realValue(Reference);
    }

    void render(const Block& block) override {
        for (int done = 0; done < block.frames; done += AutoTuneVoice::longestBlock) {
            const int count = std::min(block.frames - done, AutoTuneVoice::longestBlock);
            input_.push(block.left + done, block.right + done, count);
            voice_.process(input_, block.left + done, count);
        }
        HighLift lift = highLift_;
        for (int i = 0; i < block.frames; ++i) block.left[i] = block.right[i] = lift.process(block.left[i]);
        highLift_ = lift;
    }

    float targetFrequency(bool voiced, float frequency, float periodMs, int) override {
        if (!voiced) {
            lastTarget_ = glide_.voicedMs = 0;
            glide_.shift /= 2;
            shownShift_ = 0;
            return frequency;
        }
        lastTarget_ = shiftToScale(12 * std::log2(frequency / reference_));
        glide_.approach(lastTarget_, periodMs);
        shownShift_ = glide_.shift;
        return frequency * std::exp2(glide_.shift / 12);
    }

    // Chooses between the scale's notes for the two semitones around a pitch. The way taken last seems a little
    // shorter, so that a pitch near the middle doesn't flutter.
    float shiftToScale(float pitch) const {
        const int nearest = static_cast<int>(std::lround(pitch));
        const int neighbour = pitch >= static_cast<float>(nearest) ? nearest + 1 : nearest - 1;
        const auto shiftFrom = [&](int note) { return static_cast<float>(note + scale_.stepToScale(note)) - pitch; };
        const auto felt = [&](float shift) {
            return std::max(std::abs(shift) - (shift * lastTarget_ > 0 ? 0.2f : 0), 0.f);
        };
        const float first = shiftFrom(nearest), second = shiftFrom(neighbour);
        return felt(first) > felt(second) ? second : first;
    }

    PeriodFinder::Input input_;
    AutoTuneVoice voice_;
    HighLift highLift_;
    KeyAndScale scale_;
    ShiftGlide glide_;
    float reference_ = 440;
    float lastTarget_ = 0;  // semitones; 0 after a pause
    Relaxed<float> shownShift_ = 0.0f;
    Answers answers_;
};

const RegisteredModule<AutoTune> registered("AutoTune", EffectModule);

}  // namespace
}  // namespace Zov::N4
