// Adds bass, highs, and harmonics that it makes from the signal above 750 Hz.
#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/StateVariable.h"
#include "engine/dsp/TunedFilterPair.h"
#include "engine/dsp/onePole.h"

namespace Zov::N4 {
namespace {

enum { LowGain, LowFreq, HighGain, HighFreq, Harmonics, HarmPhase, Output };

const kxParameterTypeFloat gainType(0, 12, "%.1f", "dB");
const kxParameterTypeExp lowType(40, 640, nullptr, "Hz"), highType(1000, 10000, nullptr, "Hz");
const kxParameterTypeString phaseType("+|-");
const kxParameterTypedB outputType(-100, 0, "%+.1f");

const ParameterRecord parameters[] = {
    {LowGain, "LowGain", 0, 0, "Low Gain", &gainType},      {LowFreq, "LowFreq", 0, 0.5f, "Low Freq", &lowType},
    {HighGain, "HighGain", 0, 0, "High Gain", &gainType},   {HighFreq, "HighFreq", 0, 0.5f, "High Freq", &highType},
    {Harmonics, "Harmonics", 0, 0, "Harmonics", &gainType}, {HarmPhase, "HarmPhase", 0, 0, "Harm. Phase", &phaseType},
    {Output, "Output", 0, 1, "Output", &outputType},
};

// Half-wave rectifier between two high-passes.
struct Exciter {
    StereoFilterPair before, after;

    Lanes process(Lanes x, float gain) {
        before.process(x);
        const Lanes highs = before.highBand();
        after.process((highs > 0 ? highs : Lanes{}) * gain);
        return after.highBand();
    }
};

class Enhancer final : public N4Effect {
public:
    Enhancer(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override {
        exciter_ = {};
        exciter_.before.setPosition(2 * 750 / sampleRate_);
        highs_ = {};
        bass1_ = bass2_ = 0;
    }

    void update() override {
        const auto squared = [&](int index) { return getParameter(index) * getParameter(index); };
        lowGain_.target = 2 * squared(LowGain);
        highGain_.target = 0.75f * squared(HighGain);
        harmonics_.target = (stepOf(HarmPhase) == 0 ? 4 : -4) * squared(Harmonics);
        output_.target = squared(Output);

        const float high = realValue(HighFreq) / sampleRate_;
        exciter_.after.setPosition(2 * high);
        lowCoefficient_ = onePoleCoefficient(realValue(LowFreq) / sampleRate_);
        highCoefficient_ = onePoleCoefficient(high);
        highDamping_ = 2.16f - 0.9f * highCoefficient_ * highCoefficient_;  // by ear
    }

    void render(const Block& block) override {
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            const Lanes x = {block.left[i], block.right[i]};
            bass1_ += ((x[0] + x[1]) * lowGain_.current - bass1_) * lowCoefficient_;
            bass2_ += (bass1_ - bass2_) * lowCoefficient_;
            const Lanes harmonics = exciter_.process(x, harmonics_.current);
            const Lanes high = highs_.process(highDamping_ * highDamping_ * x, highCoefficient_, highDamping_);
            const Lanes added = (high - highs_.band) * highGain_.current + (bass2_ - 0.15f * bass1_) + harmonics;
            const Lanes y = (x + added) * output_.current;
            block.left[i] = y[0];
            block.right[i] = y[1];
        }
    }

    Glide lowGain_{glides_}, highGain_{glides_}, harmonics_{glides_}, output_{glides_};
    float lowCoefficient_ = 0, highCoefficient_ = 0, highDamping_ = 0;
    float bass1_ = 0, bass2_ = 0;  // two low-passes in a row, on the sum of both channels
    StateVariable<Lanes> highs_;
    Exciter exciter_;
};

const RegisteredModule<Enhancer> registered("Enhancer", EffectModule);

}  // namespace
}  // namespace Zov::N4
