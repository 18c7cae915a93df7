// The classic vocoder: the level of each band of the modulator opens the same band of the carrier.
#pragma once

#include <cmath>

#include "engine/dsp/Lanes.h"
#include "engine/dsp/StateVariable.h"

namespace Zov::N4 {

class BandVocoder {
public:
    static constexpr int mostBands = 24;

    struct Design {
        int bands;
        float lowest, highest;  // fractions of the rate that process() runs at
        float linearity;        // 0: bands in equal ratios, 1: in equal steps
        float damping;
        float modulatorFactor;  // on the modulator's frequencies
        float attack, release;  // shares per step
    };

    // Bands that come in start from silence; the others sound on.
    void design(const Design& design) {
        const auto coefficient = [&](float frequency) {  // above half the rate a band folds back
            return stateVariableCoefficient(std::abs(frequency - std::round(frequency)), design.damping);
        };
        for (int i = 0; i < mostBands; ++i) {
            FourBands& group = groups_[i / 4];
            const int lane = i % 4;
            if (i >= design.bands) {
                group.carrier.silence(lane);
                group.modulator.silence(lane);
                group.envelope[lane] = 0;
                continue;
            }
            const float place = static_cast<float>(i) / static_cast<float>(design.bands - 1);
            const float frequency = std::lerp(design.lowest * std::pow(design.highest / design.lowest, place),
                                              std::lerp(design.lowest, design.highest, place), design.linearity);
            group.carrier.coefficient[lane] = coefficient(frequency);
            group.modulator.coefficient[lane] =
                coefficient(std::min(frequency * design.modulatorFactor, 3 / std::numbers::pi_v<float>));
        }
        design_ = design;
    }

    float process(float modulator, float carrier) {
        dither_ = -dither_;
        const Lanes modulatorSum = lanes(modulator + lastModulator_ + dither_),
                    carrierSum = lanes(carrier + lastCarrier_);
        lastModulator_ = modulator;
        lastCarrier_ = carrier;
        const Lanes attack = lanes(design_.attack), release = lanes(design_.release), damping = lanes(design_.damping);
        Lanes sum = {};
        for (int i = 0; 4 * i < design_.bands; ++i) {
            FourBands& group = groups_[i];
            const Lanes rise = magnitude(group.modulator.second.band) - group.envelope;
            group.envelope += rise * (rise > 0 ? attack : release);
            group.modulator.process(modulatorSum, damping);
            sum += group.carrier.process(carrierSum, damping) * group.envelope;
        }
        // Neighbours overlap in opposite phase, so the signs take turns, from plus for the highest band.
        const float even = (sum[0] + sum[2]) - (sum[1] + sum[3]);
        return design_.bands % 2 ? even : -even;
    }

private:
    struct BandPass {
        Lanes process(Lanes x, Lanes damping) {
            first.process(x, coefficient, damping);
            second.process(damping * first.band, 0.95f * coefficient, damping);
            return second.band;
        }
        void silence(int lane) {
            coefficient[lane] = first.band[lane] = first.low[lane] = second.band[lane] = second.low[lane] = 0;
        }

        Lanes coefficient = {};
        StateVariable<Lanes> first, second;
    };
    struct FourBands {
        BandPass carrier, modulator;
        Lanes envelope = {};
    };

    Design design_ = {};
    FourBands groups_[mostBands / 4];
    float lastModulator_ = 0, lastCarrier_ = 0, dither_ = -1e-8f;
};

}  // namespace Zov::N4
