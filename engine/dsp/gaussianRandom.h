// A draw that prefers what is near, for generators that choose among ranked templates.
#pragma once

#include <cmath>

#include "engine/dsp/Noise.h"

// Half of a bell, 0..1; what would lie beyond is spread evenly.
inline double gaussianRandom(Noise& noise) {
    double x, square;
    do {  // never 0: no draw lies in the middle
        x = noise.bipolar();
        const double y = noise.bipolar();
        square = x * x + y * y;
    } while (square >= 1);
    const double value = 0.6 * std::abs(x) * std::sqrt(-2 * std::log(square) / square);
    return value > 1 ? noise.unit() : value;
}
