// Sends each side of a stereo pair to both outputs, with its own level, a linear pan and a polarity for each path.
#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"

namespace Zov::N4 {
namespace {

enum { LevelL, PanL, PhaseLL, PhaseLR, LevelR, PanR, PhaseRL, PhaseRR };

const kxParameterTypedB levelType(-100, 12, "%+.1f");
const kxParameterTypeString phaseType("+|-");

const ParameterRecord parameters[] = {
    {LevelL, "LevelL", 0, 0.5f, "Left Level", &levelType},  {PanL, "PanL", 0, 0, "Left Pan", &percentType},
    {PhaseLL, "PhaseLL", 0, 0, "L>L Phase", &phaseType},    {PhaseLR, "PhaseLR", 0, 0, "L>R Phase", &phaseType},
    {LevelR, "LevelR", 0, 0.5f, "Right Level", &levelType}, {PanR, "PanR", 0, 1, "Right Pan", &percentType},
    {PhaseRL, "PhaseRL", 0, 0, "R>L Phase", &phaseType},    {PhaseRR, "PhaseRR", 0, 0, "R>R Phase", &phaseType},
};

class StereoPanTrim final : public N4Effect {
public:
    StereoPanTrim(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void update() override {
        const auto gain = [this](int level, int phase) {
            return (stepOf(phase) ? -4.0f : 4.0f) * getParameter(level) * getParameter(level);
        };
        leftToLeft_.target = (1 - getParameter(PanL)) * gain(LevelL, PhaseLL);
        leftToRight_.target = getParameter(PanL) * gain(LevelL, PhaseLR);
        rightToLeft_.target = (1 - getParameter(PanR)) * gain(LevelR, PhaseRL);
        rightToRight_.target = getParameter(PanR) * gain(LevelR, PhaseRR);
    }

    void render(const Block& block) override {
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            const float left = block.left[i], right = block.right[i];
            block.left[i] = left * leftToLeft_.current + right * rightToLeft_.current;
            block.right[i] = left * leftToRight_.current + right * rightToRight_.current;
        }
    }

    Glide leftToLeft_{glides_}, leftToRight_{glides_}, rightToLeft_{glides_}, rightToRight_{glides_};
};

const RegisteredModule<StereoPanTrim> registered("StereoPanTrim", EffectModule);

}  // namespace
}  // namespace Zov::N4
