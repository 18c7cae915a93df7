#include "synth/Lfo.h"

#include <algorithm>
#include <cmath>

#include "synth/fastmath.h"

namespace Zov::Spectral {

void Lfo::start(const LfoSettings& settings, float freePhase, std::uint32_t seed) {
    phase_ = settings.sync == LfoSettings::Free ? freePhase : 0;
    seconds_ = 0;
    seed_ = seed;
    value_ = 0;
}

float Lfo::draw(std::uint32_t cycle) const {
    return 2 * hash01(seed_ + cycle * 7919u) - 1;
}

float Lfo::advance(const LfoSettings& settings, float seconds, double beat) {
    if (settings.sync == LfoSettings::Tempo)
        phase_ = beat * settings.tempoRate + 1e-6;  // a tick right on a step has reached it, however rounded
    else
        phase_ += seconds * settings.freeRate;
    const double whole = std::floor(phase_);
    const float p = static_cast<float>(phase_ - whole);
    const auto cycle = static_cast<std::uint32_t>(static_cast<std::int64_t>(whole));

    float value = 0;
    switch (settings.mode) {
        case LfoSettings::Sine: value = sineOf(p); break;
        case LfoSettings::Triangle: value = p < 0.75f ? 1 - 4 * std::abs(p - 0.25f) : 4 * p - 4; break;
        case LfoSettings::SawUp: value = 2 * p - 1; break;
        case LfoSettings::SawDown: value = 1 - 2 * p; break;
        case LfoSettings::Square: value = p < 0.5f ? 1.0f : -1.0f; break;
        case LfoSettings::SampleHold: value = draw(cycle); break;
        case LfoSettings::Drift: value = eased(draw(cycle), draw(cycle + 1), p); break;
    }

    seconds_ += seconds;
    if (settings.fadeIn > 0) value *= std::min(1.0f, seconds_ / settings.fadeIn);
    if (settings.fadeOut > 0) value *= std::max(0.0f, 1 - seconds_ / settings.fadeOut);
    // Jumps of the shape take a few milliseconds, so that they don't click.
    value_ += (value - value_) * std::min(1.0f, seconds * 400);
    return value_;
}

}  // namespace Zov::Spectral
