#include "engine/modules/instruments/analogue/AnalogueRandomizer.h"

#include <cmath>

#include "engine/modules/instruments/analogue/analogueParameters.h"

namespace Zov::N4::Analogue {

AnalogueRandomizer::AnalogueRandomizer(kxDSP& module, kxDSP* owner)
    : AbstractRandomizerModel(module, owner,
                              {{"Easy Edit", Complexity, Emphasis},
                               {"Filter", LpfCutoff, LpfKey},
                               {"Oscillators", Doubling, MixDrive},
                               {"Envelopes", Env1Att, Env3Dest},
                               {"Modulation", Lfo1Dest, Lfo2Mode},
                               {"Modulation", Velo2Amp, Velo2Lpf},
                               {"Amp", AmpShape, Width}}) {}

float AnalogueRandomizer::drawWeight() {
    const float drawn = noise_.unit();
    return 0.1f + 0.9f * drawn * drawn;
}

// As a value of a fine tuning: up to an octave, mostly a fourth, a fifth or the octave itself.
float AnalogueRandomizer::drawInterval() {
    constexpr int consonant[] = {0, 5, 5, 5, 5, 7, 7, 7, 7, 12, 12, 12, 12};
    const int drawn = static_cast<int>(24 * noise_.unit() + 0.5f) - 12;
    const int size = noise_.unit() < 0.7f ? consonant[std::abs(drawn)] : std::abs(drawn);
    return 0.5f + (drawn < 0 ? -0.5f : 0.5f) * std::sqrt(static_cast<float>(size) / 12);
}

float AnalogueRandomizer::newValue(int index, float old, float drawn) {
    const kxParameterType& type = *parameters[index].type;
    const float blended = blend(old, drawn);
    const auto coarseEntry = [&] {  // of one entry less than the list has
        const auto steps = static_cast<float>(type.getStepCount());
        return std::floor((steps - 0.01f) * blended) / (steps - 1);
    };
    switch (index) {
        case Polyphony:
        case Osc2Quad:
        case Osc2QuadDetune: return old;
        case Doubling: return drawn < 0.75f;
        case Osc1Quad: return drawn > 0.75f;
        case Osc2Sync: return blended > 0.5f;
        case Osc1Range:
        case Osc2Range: return drawn < weight_ / 10 ? 0 : coarseEntry();
        case Env3Dest: return noise_.unit() < 0.7f ? 0 : coarseEntry();
        case Osc1Fine:
        case Osc2Fine:
            if (drawn < 0.6f) return 0.5f;
            return drawn < 0.8f ? drawInterval() : blend(old, (1 + std::pow(2 * drawn - 1, 3.0f)) / 2);
        case Osc1QuadDetune:
        case Mod1Depth:
        case AmpLevel: {
            const float centred = drawn > 0.8f ? 0 : 2.5f * drawn - 1;
            return blend(old, (1 + std::abs(centred) * centred) / 2);
        }
        case MixRing:
        case Env1Att:
        case Env1Rel:
        case Env2Att:
        case Env2Rel:
        case Env3AttackTime:
        case Lfo1Depth:
        case Mod2Depth: return blend(old, drawn > 0.8f ? 0 : 1.5625f * drawn * drawn);
        case LpfCutoff: return blend(old, drawn * (2 - drawn));
        case Env3Slope1:
        case Env3Slope2: return drawn < 0.75f ? 0.5f : blend(old, 16 * (drawn - 0.75f) * (drawn - 0.75f));
        case Lfo1Dest:
        case Mod1Source:
        case Mod1Dest:
        case Mod2Dest:
        case Lfo1Mode:
        case Lfo2Mode: return type.valueOfStep(type.stepOf(blended));
        default: return blended;
    }
}

}  // namespace Zov::N4::Analogue
