#include "engine/modules/voice/vocoder/PredictionVocoder.h"

#include <cmath>
#include <numbers>
#include <utility>

#include "engine/dsp/Lanes.h"

namespace Zov::N4 {
namespace {

// Reads up to 15 samples more than count + lag, which must be zeros.
float correlation(const float* samples, int count, int lag) {
    Lanes sums[4] = {};
    for (int i = 0; i < count; i += 16)
        for (int k = 0; k < 4; ++k) sums[k] += loadLanes(samples + i + 4 * k) * loadLanes(samples + i + 4 * k + lag);
    return sumOfLanes((sums[0] + sums[1]) + (sums[2] + sums[3]));
}

// Levinson and Durbin's recursion. Answers the amplitude of what can't be predicted, 0 when there is no sound.
template <std::size_t order>
float vocoderAnalyse(std::array<float, order>& reflections, const std::array<float, order + 1>& correlations) {
    std::array<double, order> predictor = {};
    double error = correlations[0] * 1.001;  // as if noise lay 30 dB below: keeps the filter well away from ringing
    for (std::size_t i = 0; i < order; ++i) {
        if (error < 1e-20) return 0;
        double rest = correlations[i + 1];
        for (std::size_t j = 0; j < i; ++j) rest += predictor[j] * correlations[i - j];
        const double reflection = -rest / error;
        const auto before = predictor;
        for (std::size_t j = 0; j < i; ++j) predictor[j] += reflection * before[i - 1 - j];
        predictor[i] = reflection;
        reflections[i] = static_cast<float>(reflection);
        error *= 1 - reflection * reflection;
    }
    return error >= 1e-20 ? static_cast<float>(std::sqrt(error)) : 0;
}

}  // namespace

PredictionVocoder::PredictionVocoder() {
    for (int i = 0; i < frameLength; ++i)
        window_[i] = static_cast<float>(0.5 - 0.5 * std::cos(2 * std::numbers::pi * (i + 1) / (frameLength + 1)));
    lattice_.resize(order);
    clear();
}

void PredictionVocoder::clear() {
    streams_[0] = streams_[1] = {};
    streams_[1].position = frameLength / 2;
}

float PredictionVocoder::process(float modulator, float carrier) {
    const float first = window_[streams_[0].position], second = 1 - first;
    return first * exchange(streams_[0], first * modulator, carrier) +
           second * exchange(streams_[1], second * modulator, carrier);
}

float PredictionVocoder::exchange(Stream& stream, float modulator, float carrier) {
    stream.modulator[stream.position] = modulator;
    const float output = std::exchange(stream.carrier[stream.position], carrier);
    if (++stream.position == frameLength) {
        synthesise(stream);
        stream.position = 0;
    }
    return output;
}

// Answers the new length.
int PredictionVocoder::stretch(const Frame& modulator) {
    const double step = 1.0 / std::min(modulatorFactor, 2.0f);
    int count = 0;
    for (double place = 0; place < frameLength - 1; place += step) {
        const int whole = static_cast<int>(place);
        analysed_[count++] =
            modulator[whole] + (modulator[whole + 1] - modulator[whole]) * static_cast<float>(place - whole);
    }
    return count;
}

void PredictionVocoder::synthesise(Stream& stream) {
    const bool stretched = std::abs(modulatorFactor - 1) > 0.001f;
    const int count = stretched ? stretch(stream.modulator) : frameLength;
    if (!stretched) std::ranges::copy(stream.modulator, analysed_.begin());
    std::fill(analysed_.begin() + count, analysed_.end(), 0.0f);

    std::array<float, order + 1> correlations;
    for (int lag = 0; lag <= order; ++lag) correlations[lag] = correlation(analysed_.data(), count, lag);
    std::array<float, order> reflections;
    const float level = vocoderAnalyse(reflections, correlations) * (stretched ? gain / modulatorFactor : gain);
    if (level == 0) return stream.carrier.fill(0);
    lattice_.clear();
    for (float& sample : stream.carrier) sample = lattice_.filterSample(sample * level, reflections);
}

}  // namespace Zov::N4
