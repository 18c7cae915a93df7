// The filter of both sample players: two poles, four modes, with coefficients that keep it stable.
#pragma once

#include <algorithm>

namespace Zov::N4 {

class PlayerFilter {
public:
    enum Mode : int { LowPass, BandPass, HighPass, Equalizer };

    struct Memory {  // of one channel
        float smoothed = 0, previous = 0, band = 0, low = 0;
    };

    PlayerFilter() = default;
    // `omega` is the angular frequency in radians for each output frame, `rate` source frames for each of them.
    PlayerFilter(float omega, float damping, bool on, int mode, float rate)
        : damping_(damping), mode_(on ? mode : Off) {
        frequency_ = omega >= 2.5f ? omega - 0.65f : omega - 0.0416f * omega * omega * omega;
        const auto limit = [this] { return 1.9f - 0.8f * damping_; };
        if (frequency_ > limit()) {
            const float excess = frequency_ - limit();
            if (mode_ == BandPass || mode_ == HighPass) gain_ = 1 / (excess + 1);
            damping_ += ((mode_ == LowPass || mode_ == Off ? 0.74f : 0.48f) - damping_) * std::min(excess, 1.f);
            frequency_ = std::min(frequency_, limit());
        }
        const float share = std::min(frequency_, 1.f);
        highPassMix_ = 4 - 4 * share;
        input_ = std::min(mode_ == LowPass || mode_ == BandPass ? 1.35f * share : 1.35f, 2 * rate);
    }

    // From the resonance setting.
    static float dampingOf(float resonance, int mode) {
        const float rest = mode == Equalizer ? 0.8f - 0.45f * resonance : 1 - resonance;
        return 1.5f * rest * rest + 0.003f;
    }

    // Lowers what would be too loud at the top of the range; part of the voice's level, so that it glides.
    float gain() const { return gain_; }

    // The output has twice the input's level.
    float run(Memory& m, float x) const {
        m.smoothed += input_ * (x + 1e-8f - m.smoothed);
        if (mode_ == Off) {
            m.previous = m.band = m.low = 0;
            return 2 * m.smoothed;
        }
        const float high = m.smoothed + m.previous - damping_ * m.band - m.low;
        m.previous = m.smoothed;
        m.band += frequency_ * high;
        m.low += frequency_ * m.band;
        m.band -= 0.001f * m.band * m.band * m.band;
        switch (mode_) {
            case LowPass: return m.low;
            case BandPass: return m.band;
            case HighPass: return high + (m.smoothed - x) * highPassMix_;
            default: return 2 * m.smoothed - m.band;
        }
    }

private:
    static constexpr int Off = -1;
    float frequency_ = 0, damping_ = 0, gain_ = 1, highPassMix_ = 0, input_ = 1;
    int mode_ = Off;
};

}  // namespace Zov::N4
