#include "engine/modules/instruments/drums/drumBlocks.h"

#include <numbers>

namespace Zov::N4 {
namespace {

constexpr double pi = std::numbers::pi;

double angleOf(double frequency) {
    return 2 * pi * std::min(frequency, 0.49);
}

// `side` is 1 for a high-pass, -1 for a low-pass.
DrumBiquad twoPoles(double frequency, double quality, double side) {
    const double angle = angleOf(frequency), cosine = std::cos(angle);
    const double alpha = std::sin(angle) / (2 * std::max(quality, 0.05)), gain = (1 + side * cosine) / (1 + alpha);
    return {gain / 2, -side * gain, gain / 2, -2 * cosine / (1 + alpha), (1 - alpha) / (1 + alpha)};
}

}  // namespace

DrumWaveTable::DrumWaveTable() {
    const auto valueAt = [this](std::size_t place) {
        constexpr double harmonics[] = {0.998487, 0.012773, -0.002363, -0.001905, -0.00119, -0.000756, -0.000502};
        double value = 0;
        for (int i = 0; i < std::ssize(harmonics); ++i)
            value -= harmonics[i] * std::sin(2 * pi * (i + 1) * static_cast<double>(place) / points_.size());
        return value;
    };
    for (std::size_t i = 0; i < points_.size(); ++i)
        points_[i] = {static_cast<float>(valueAt(i)),
                      static_cast<float>((valueAt(i + 1) - valueAt(i)) / (1 << fractionBits))};
}

const DrumWaveTable drumWave;

DrumBiquad DrumBiquad::lowPass(double frequency, double quality) {
    return twoPoles(frequency, quality, -1);
}

DrumBiquad DrumBiquad::highPass(double frequency, double quality) {
    return twoPoles(frequency, quality, 1);
}

DrumBiquad DrumBiquad::firstOrderHighPass(double frequency) {
    const double half = angleOf(frequency) / 2, k = std::sin(pi / 4 - half) / std::sin(pi / 4 + half);
    return {(1 + k) / 2, -(1 + k) / 2, 0, -k, 0};
}

}  // namespace Zov::N4
