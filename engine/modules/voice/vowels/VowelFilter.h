// A mouth: the resonances of a vowel, on two channels, gliding from one shape to the next.
#pragma once

#include <array>

#include "engine/dsp/BandBuffer.h"
#include "engine/dsp/Lanes.h"

namespace Zov::N4 {

struct MouthShape {
    static constexpr int order = 20;

    // The coefficients read at another pace, which moves the formants up with factors above 1.
    MouthShape stretched(float factor) const {
        MouthShape result{gain};
        for (int i = 0; i < order; ++i) {
            const float place = static_cast<float>(i) * factor;
            const int whole = static_cast<int>(place);
            result.reflections[i] = whole >= order - 1
                                        ? reflections.back()
                                        : reflections[whole] + (reflections[whole + 1] - reflections[whole]) *
                                                                   (place - static_cast<float>(whole));
        }
        return result;
    }

    float gain = 0;
    std::array<float, order> reflections = {};  // for some 14.7 kHz
};

class VowelFilter {
public:
    void reset(float sampleRate) {
        const LatticeRate rate(sampleRate);
        lattice_.resize(MouthShape::order, rate.sets);
        rateScale_ = rate.high ? 14.7f / 16 : 1;
        shape = {1};
    }

    // For MouthShape::stretched(): a third down to a third up for a normalised control, the same at every rate.
    float formantFactor(float control) const { return (0.66f * control + 0.67f) * rateScale_; }

    void approach(const MouthShape& goal, float share) {
        shape.gain += (goal.gain - shape.gain) * share;
        for (int i = 0; i < MouthShape::order; ++i)
            shape.reflections[i] += (goal.reflections[i] - shape.reflections[i]) * share;
    }

    // Left and right are the first two lanes.
    Lanes process(Lanes x) { return lattice_.filterSample(x * shape.gain, shape.reflections); }

    MouthShape shape;

private:
    BandBuffer<Lanes> lattice_;
    float rateScale_ = 1;
};

}  // namespace Zov::N4
