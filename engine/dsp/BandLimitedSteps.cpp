#include "engine/dsp/BandLimitedSteps.h"

#include <cmath>
#include <numbers>

const ImpulseTable<16> bandLimitedImpulseTable = [] {
    constexpr int length = 16, phases = impulsePhases;
    constexpr double centre = (length * phases - 1) / 2.0;
    constexpr double firstZero = 70.5;  // in 64ths of a frame: a corner at 0.91 of half the sample rate
    constexpr double area = 0.975;      // the same for every phase, or integrated values would drift
    ImpulseTable<length> table{};
    for (int phase = 0; phase < phases; ++phase) {
        double values[length], sum = 0;
        for (int i = 0; i < length; ++i) {
            const double angle = std::numbers::pi * (i * phases + phase - centre);
            values[i] = std::sin(angle / firstZero) / angle * (1 + std::cos(angle / centre));
            sum += values[i];
        }
        for (int i = 0; i < length; ++i) table[phase][i] = static_cast<float>(values[i] * area / sum);
    }
    std::copy(table[0].begin() + 1, table[0].end(), table[phases].begin());
    return table;
}();
