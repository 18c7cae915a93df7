// Cheap curves of a sine's shape. Their overtones belong to the sound of what uses them.
#pragma once

#include <cmath>

// Close to 0.3276 sin(pi x) for x = -1..1, with overtones 38 dB below. Value is float or Lanes.
template <typename Value>
Value quinticSine(Value x) {
    const Value square = x * x;
    return x * (1 + square * (0.5f * square - 1.5f));
}

// From 0 to 1 as x does, slowly at both ends: close to half a cosine. Value is a number or Lanes.
template <typename Value>
Value smoothStep(Value x) {
    return x * x * (3 - 2 * x);
}

// Two parabolas close to -sin(pi x), for x from 0 up; the third harmonic lies 29 dB below.
inline float parabolicSine(float x) {
    const float phase = std::fmod(x, 2.0f) - 1;
    return 4 * (1 - std::abs(phase)) * phase;
}
