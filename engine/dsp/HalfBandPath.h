// A section of one of the two all-passes whose sum is a low-pass at half the band. Each takes every second value.
#pragma once

#include <utility>

#include "engine/dsp/Lanes.h"

struct HalfBandPath {
    Lanes input{}, output{};

    Lanes process(Lanes x, Lanes coefficient) { return output = coefficient * (x - output) + std::exchange(input, x); }
};
