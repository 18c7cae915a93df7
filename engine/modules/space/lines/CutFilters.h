// The one-pole high cut and low cut that reverbs and echoes have in their way.
#pragma once

#include "engine/dsp/onePole.h"
#include "framework/kxParameterType.h"

namespace Zov::N4 {

inline const kxParameterTypeExp lowCutType(20, 1000, nullptr, "Hz");
inline const kxParameterTypeExp highCutType(1000, 20000, nullptr, "Hz");

// Coefficients for normalised values of these types. At its top the high cut passes everything.
inline float lowCutCoefficient(float x, float sampleRate) {
    return onePoleCoefficient(lowCutType.realValue(x) / sampleRate);
}
inline float highCutCoefficient(float x, float sampleRate) {
    return x > 0.99f ? 1 : onePoleCoefficient(highCutType.realValue(x) / sampleRate);
}

struct CutFilters {
    float process(float x, float highCut, float lowCut) {
        low += (x - low) * highCut;
        bass += (low - bass) * lowCut;
        return low - bass;
    }
    float low = 0, bass = 0;
};

}  // namespace Zov::N4
