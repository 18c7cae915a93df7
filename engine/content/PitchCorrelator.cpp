#include "engine/content/PitchCorrelator.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace Zov::N4 {
namespace {

// The sums for as many lags side by side as fit into registers; each is added up in the same order as alone.
using Vector = float __attribute__((vector_size(16)));
constexpr int vectors = 8, width = vectors * 4;

void correlate(const std::vector<float>& reference, const float* samples, float* out) {
    Vector sums[vectors] = {};
    for (const float weight : reference) {
        for (int i = 0; i < vectors; ++i) {
            Vector values;
            std::memcpy(&values, samples + 4 * i, sizeof values);
            sums[i] += weight * values;
        }
        ++samples;
    }
    std::memcpy(out, sums, sizeof sums);
}

float correlateOne(const std::vector<float>& reference, const float* samples) {
    float sum = 0;
    for (const float weight : reference) sum += weight * *samples++;
    return sum;
}

}  // namespace

void PitchCorrelator::setup(int taps, int lags) {
    window_.resize(taps);
    for (int i = 0; i < taps; ++i)
        window_[i] = static_cast<float>(0.5 - 0.5 * std::cos(2 * std::numbers::pi * (i + 1) / (taps + 1)));
    reference_.assign(taps, 0);
    correlation_.assign(lags + 1, 0);
}

float PitchCorrelator::evaluate(const float* samples, int count, float& confidence) {
    constexpr int first = 3;
    float energy = 0;
    for (std::size_t j = 0; j < window_.size(); ++j) {
        reference_[j] = window_[j] * samples[j];
        energy += reference_[j] * samples[j];
    }
    confidence = 0;
    if (!(energy > 0) || count <= first) return static_cast<float>(count);

    float* const c = correlation_.data();
    int lag = first;
    for (; lag + width <= count; lag += width) correlate(reference_, samples + lag, c + lag);
    for (; lag < count; ++lag) c[lag] = correlateOne(reference_, samples + lag);

    // The first peak after the curve has been below 0 is the period, unless a later one is clearly higher.
    const float scale = 1 / energy;
    float best = 0, period = static_cast<float>(count);
    bool wasNegative = false;
    for (int i = first; i < count; ++i) {
        c[i] *= scale;
        if (i > first && c[i] < 0) wasNegative = true;
        if (!wasNegative || i < first + 2) continue;
        const float before = c[i - 2], peak = c[i - 1], after = c[i];
        if (peak <= before || peak <= after || peak <= 0.7f * best) continue;
        const float curvature = 2 * peak - after - before, slope = after - before;
        const float value = std::min(1.f, peak + slope * slope / (8 * curvature));
        const float position = static_cast<float>(i - 1) + slope / (2 * curvature);
        const float handicap = best > 0 ? 1 - 0.15f * std::log(position / period) : 1;
        if (best < value * handicap) {
            best = value;
            period = position;
        }
    }
    confidence = best;
    return period;
}

}  // namespace Zov::N4
