// The way of an AnaloguePoly voice from its oscillators to its sound: mixer, filter, amplifier.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/dsp/SoftClipper.h"

namespace Zov::N4::Analogue {

// A value that moves frame by frame between two ticks.
struct Ramp {
    // Covers `share` of the way in each frame. Within `near` it is there at once.
    void aim(float goal, float share, float near = 0) {
        if (std::abs(goal - value) <= near) value = goal;
        step = (goal - value) * share;
    }
    float next() { return value += step; }

    float value = 0, step = 0;
};

// Its drive adds the clipped lows, with even overtones.
struct Mixer {
    float process(float first, float second) {
        const float mix = first * levels[0].next() + second * levels[1].next() + first * second * levels[2].next();
        lows += (mix + 1e-8f - lows) * lowsShare;
        const float biased = lows * bias;
        return mix + clipper.process(drive * (10 * lows * lows + 10 * biased + lows)) - biased;
    }

    float lowsShare = 0;
    Ramp levels[3] = {};  // Osc 1, Osc 2, ring
    float drive = 0, bias = 0, lows = 0;
    SoftClipper<float> clipper{0.5f};
};

// Up to four plain poles, and behind them a saturating resonator that adds its band.
class Filter {
public:
    // Once a tick. `cutoff` is in radians a frame, `poles` below 4; `share` is that of a frame in the tick.
    void aim(float cutoff, float poles, float damping, float drive, float cascadeFactor, float share, bool atOnce) {
        damping_ = damping;
        inputGain_ = (drive - damping) / 2;
        highestResonator_ = 1.95f - 0.95f * damping;  // where it is stable
        // Close to 2 sin(cutoff / 2), and to 1 - exp(-2 pi corner).
        const float resonator =
            std::min(cutoff > 1.5f ? 1.3515f : cutoff - 0.044f * cutoff * cutoff * cutoff, highestResonator_);
        const float corner = cutoff * cascadeFactor;
        const float cascade = std::min(
            1.0f, corner > 0.4f ? 0.862f + 0.22f * (corner - 0.4f)
                                : corner * (2 * std::numbers::pi_v<float> + 17.2f * (corner * corner - corner)));
        resonator_.value = atOnce ? resonator : std::min(resonator_.value, highestResonator_);
        if (atOnce) cascade_.value = cascade;
        resonator_.aim(resonator, share);
        cascade_.aim(cascade, share);
        for (int tap = 0; tap < 5; ++tap) weights_[tap] = std::max(1 - std::abs(poles - static_cast<float>(tap)), 0.0f);
    }

    // `factor` moves the cutoff for this frame alone. The noise sets the resonator ringing.
    float process(float x, float noise, float factor) {
        const float cascade = std::min(cascade_.next() * factor, 1.0f);
        const float resonator = std::min(resonator_.next() * factor, highestResonator_);
        float plain = weights_[0] * x;
#pragma GCC unroll 4
        for (int pole = 0; pole < 4; ++pole) {
            x = poles_[pole] += (x - poles_[pole]) * cascade;
            plain += weights_[pole + 1] * x;
        }
        plain += 1e-4f * noise;

        const float input = plain * inputGain_, kept = 1 - damping_ * resonator;
        for (int pass = 0; pass < 2; ++pass) {  // so it rings at twice the cutoff
            const float band = std::clamp(band_ * kept + (input - low_) * resonator, -1.0f, 1.0f);
            band_ = band - (band * band) * (band * (1.0f / 3));
            low_ += band_ * resonator;
        }
        return 2 * (plain + band_);
    }

private:
    Ramp cascade_, resonator_;
    float weights_[5] = {};  // of the input and of each pole
    float damping_ = 0, inputGain_ = 0, highestResonator_ = 0;
    float poles_[4] = {}, band_ = 0, low_ = 0;
};

// Its shape trades the lows for a lopsidedly clipped copy of them.
struct Amplifier {
    Amplifier() { clipper.seed(-0.1f); }

    float process(float x) {
        x *= gain.next();
        lows += (x + 1e-8f - lows) * lowsShare;
        const float clipped = clipper.process(5 * lows - 0.1f);
        // Without a signal the clipper gives -0.1, and the bracket 0.
        const float shaped = (0.1f + clipped) - curve * (0.001f + clipped * clipped * clipped) - lows;
        const float output = x + shape * shaped - offset;
        offset += output * offsetShare;
        return output;
    }

    Ramp gain;
    float lowsShare = 0, offsetShare = 0;
    float shape = 0, curve = 0, lows = 0, offset = 0;
    SoftClipper<float> clipper{0.4f};
};

}  // namespace Zov::N4::Analogue
