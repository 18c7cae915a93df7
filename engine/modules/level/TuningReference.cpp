// Adds a steady tone to tune by.
#include <numbers>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"

namespace Zov::N4 {
namespace {

enum { Reference, Note, Level, On };

const kxParameterTypeInt referenceType(400, 80, "%d", "Hz");
const kxParameterTypeNote noteType;
const kxParameterTypedB levelType(-100, 0);

const ParameterRecord parameters[] = {
    {Reference, "Reference", 0, 0.5f, "Reference", &referenceType},
    {Note, "Note", 0, 0.5433f, "Note", &noteType},
    {Level, "Level", 0, 0.5f, "Level", &levelType},
    {On, "On", 0, 0, "Tone", &onOffType},
};

class TuningReference final : public N4Effect {
public:
    TuningReference(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    void patchDisabled() override { setParameter(On, 0); }

private:
    void reset() override {
        tailLength_ = 0;
        phase_ = 0;
        gain_ = 0;
    }

    void update() override {
        increment_ = 2 * realValue(Reference) * std::exp2((realValue(Note) - 69.0) / 12) / sampleRate_;
        wantedGain_ = stepOf(On) ? 1.3f * getParameter(Level) * getParameter(Level) : 0;
        // High tones become sines, before their overtones fold back.
        const auto high = static_cast<float>(std::clamp((increment_ - 0.02) * 10, 0.0, 1.0));
        sineShare_ = high * (2 - high);
    }

    bool isBusy() const override { return wantedGain_ + gain_ >= 1e-8f; }

    void render(const Block& block) override {
        if (!isBusy()) return;
        for (int i = 0; i < block.frames; ++i) {
            phase_ += increment_;
            while (phase_ > 1) phase_ -= 2;
            const auto phase = static_cast<float>(phase_);
            float shape = phase - phase * phase * phase;  // peaks at 0.385
            if (sineShare_ > 0) shape += sineShare_ * (0.385f * std::sin(std::numbers::pi_v<float> * phase) - shape);
            block.left[i] += shape * gain_;
            block.right[i] += shape * gain_;
            gain_ += (wantedGain_ - gain_) * controlStep_;
        }
    }

    double phase_ = 0, increment_ = 0;  // a cycle runs from -1 to 1
    float gain_ = 0, wantedGain_ = 0, sineShare_ = 0;
};

const RegisteredModule<TuningReference> registered("TuningReference", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
