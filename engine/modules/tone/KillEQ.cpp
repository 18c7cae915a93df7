// Splits the signal into three bands, each with a gain and a switch that takes it out.
#include <algorithm>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/TunedFilterPair.h"

namespace Zov::N4 {
namespace {

enum { Low, Mid, High, LowGain, LowFreq, MidGain, HighFreq, HighGain, FreqOffset, Output };

const kxParameterTypeString killType("Thru|Kill");
const kxParameterTypedB gainType(-100, 12, "%+.1f");
const kxParameterTypeExp lowType(50, 800, nullptr, "Hz"), highType(500, 8000, nullptr, "Hz");
const kxParameterTypeCutBoost outputType(-20, 20);

const ParameterRecord parameters[] = {
    {Low, "Low", 0, 0, "Low", &killType},
    {Mid, "Mid", 0, 0, "Mid", &killType},
    {High, "High", 0, 0, "High", &killType},
    {LowGain, "LowGain", 0, 0.5f, "Low Gain", &gainType},
    {LowFreq, "LowFreq", 0, 0.5f, "Low Freq", &lowType},
    {MidGain, "MidGain", 0, 0.5f, "Mid Gain", &gainType},
    {HighFreq, "HighFreq", 0, 0.5f, "High Freq", &highType},
    {HighGain, "HighGain", 0, 0.5f, "High Gain", &gainType},
    {FreqOffset, "FreqOffset", 0, 0.5f, "Freq Offset", &bipolarType},
    {Output, "Output", 0, 0.5001f, "Output", &outputType},
};

class KillEQ final : public N4Effect {
public:
    KillEQ(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override { upper_ = lower_ = {}; }

    void update() override {
        const float output = 0.4f * std::exp(4.60517f * getParameter(Output));
        const auto gain = [&](int kill, int level) {
            return switchedOn(kill) ? 0 : getParameter(level) * getParameter(level) * output;
        };
        low_.target = gain(Low, LowGain);
        mid_.target = gain(Mid, MidGain);
        high_.target = gain(High, HighGain);

        const float shift = std::exp2(16 * getParameter(FreqOffset) - 8);  // eight octaves either way
        lowerPosition_ = std::min(2 * realValue(LowFreq) * shift / sampleRate_, 0.9f);
        upperPosition_ = std::min(2 * realValue(HighFreq) * shift / sampleRate_, 0.9f);
    }

    void settle() override {
        upper_.setPosition(upperPosition_);
        lower_.setPosition(lowerPosition_);
    }

    void render(const Block& block) override {
        const float seconds = static_cast<float>(block.frames) / sampleRate_;
        upper_.travelTo(upperPosition_, seconds);
        lower_.travelTo(lowerPosition_, seconds);
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            const Lanes low = lower_.process(upper_.process(Lanes{block.left[i], block.right[i]}));
            const Lanes y = lower_.highBand() * mid_.current + low * low_.current + upper_.highBand() * high_.current;
            block.left[i] = y[0];
            block.right[i] = y[1];
        }
    }

    Glide low_{glides_}, mid_{glides_}, high_{glides_};
    float lowerPosition_ = 0, upperPosition_ = 0;  // of half the sample rate
    StereoFilterPair upper_, lower_;               // the lower one splits what the upper one leaves
};

const RegisteredModule<KillEQ> registered("KillEQ", EffectModule);

}  // namespace
}  // namespace Zov::N4
