// Four floats calculated at once, written like one. Where a filter's feedback forbids taking several frames together,
// the channels or branches beside each other fill the lanes.
#pragma once

using Lanes = float __attribute__((vector_size(16)));

// Comparisons give masks for the choice: x > 1 ? x : one.
inline Lanes lanes(float value) {
    return Lanes{value, value, value, value};
}
inline Lanes magnitude(Lanes x) {
    return x < 0 ? -x : x;
}
