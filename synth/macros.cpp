#include "synth/macros.h"

#include <algorithm>
#include <cmath>

namespace Zov::Spectral {
namespace {

enum class Rule { Scale, ScaleKeepZero, Bipolar, BipolarKeepCentre };

// x is the stored value, e the macro's. Above 0.5 a scaling macro pulls towards 1 and a bipolar one away from the
// centre; below, they pull towards 0 and towards the centre.
float easyBlend(float x, float e, float amount, Rule rule) {
    const float m = e - 0.5f;
    if (m == 0 || (rule == Rule::ScaleKeepZero && x < 0.001f)) return x;
    if (rule == Rule::BipolarKeepCentre && x > 0.49f && x < 0.51f) return x;
    if (rule == Rule::Scale || rule == Rule::ScaleKeepZero)
        return m > 0 ? x + 2 * amount * m * (1 - x) : x + 2 * amount * m * x;
    if (m > 0) return x >= 0.5f ? x + 2 * amount * m * (1 - x) : x - 2 * amount * m * x;
    return x + (rule == Rule::BipolarKeepCentre ? 1 : amount) * m * (2 * x - 1);
}

bool isFader(const ShaperControl& control) {
    return control.type && control.type->getStepCount() == 0;
}

float blendedSlotValue(const ParameterValues& values, const Shaper* kind, int offset, float x) {
    if (offset == ModDepth1) return easyBlend(x, macroValue(values, Contour), 1, Rule::BipolarKeepCentre);
    if (offset == ModDepth1 + 1) return easyBlend(x, macroValue(values, Modulation), 1, Rule::BipolarKeepCentre);
    if (!kind) return x;
    if (offset == Main && kind->group == Shaper::Filtering)
        return easyBlend(x, macroValue(values, Tone), 0.7f, Rule::Scale);
    if (offset == Main && kind->group == Shaper::Time) return easyBlend(x, macroValue(values, Time), 1, Rule::Scale);
    if (offset == Adjust1 && isFader(kind->controls[1])) {
        if (kind->group == Shaper::Filtering) return easyBlend(x, macroValue(values, Emphasis), 1, Rule::Scale);
        if (kind->group == Shaper::Basic || kind->group == Shaper::Effect || kind->group == Shaper::Tools)
            return easyBlend(x, macroValue(values, SpectralStyle), 1, Rule::Bipolar);
    }
    return x;
}

float blendedByOthers(const ParameterValues& values, const MacroState& state, int parameter) {
    const float x = values[parameter];
    if (parameter >= Shaper1Main && parameter < Shaper1On) {
        const int slot = (parameter - Shaper1Main) / slotStride;
        return blendedSlotValue(values, state.kinds[slot], (parameter - Shaper1Main) % slotStride, x);
    }
    switch (parameter) {
        case FreqDistDepth:
        case FreqModDepth:
        case RealNoiseDepth:
        case RealNoiseXMod: return easyBlend(x, macroValue(values, Complexity), 1, Rule::ScaleKeepZero);
        case PitchModDepth1: return easyBlend(x, macroValue(values, Contour), 1, Rule::BipolarKeepCentre);
        case PitchModDepth2: return easyBlend(x, macroValue(values, Modulation), 1, Rule::ScaleKeepZero);
        case RealNoiseEnvDepth:
        case RealNoiseLFODepth: return easyBlend(x, macroValue(values, Modulation), 1, Rule::BipolarKeepCentre);
        case ModLfoRate:
        case ModLfo2Rate:
        case ModLfo3Rate: return easyBlend(x, macroValue(values, Speed), 1, Rule::Scale);
        case Env1Attack:
        case Env2Attack:
        case Env3Attack: return easyBlend(x, 1 - macroValue(values, Punch), 0.75f, Rule::Scale);
        case Env1Hold:
        case Env1Decay:
        case Env1Release:
        case Env2Hold:
        case Env2Decay:
        case Env2Release:
        case Env3Hold:
        case Env3Decay:
        case Env3Release: return easyBlend(x, macroValue(values, Length), 0.6f, Rule::Scale);
        case DoubleWaveMorph: return std::clamp(x + 2 * macroValue(values, Wave2Morph) - 1, 0.0f, 1.0f);
        default: return x;
    }
}

}  // namespace

float macroValue(const ParameterValues& values, int macro) {
    return std::clamp(values[MorphSpectralStyle + macro] + values[EasySpectralStyle + macro] - 0.5f, 0.0f, 1.0f);
}

float blendedValue(const ParameterValues& values, const MacroState& state, int parameter) {
    const float x = blendedByOthers(values, state, parameter);
    return parameter == state.userTarget ? std::clamp(x + 2 * macroValue(values, UserAssign) - 1, 0.0f, 1.0f) : x;
}

float macroGain(const ParameterValues& values) {
    return std::pow(10.0f, 0.6f * (2 * macroValue(values, Gain) - 1));
}

}  // namespace Zov::Spectral
