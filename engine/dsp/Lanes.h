// Four floats calculated at once, written like one. Where a filter's feedback forbids taking several frames together,
// the channels or branches beside each other fill the lanes.
#pragma once

#include <cstring>

#if defined(__SSE__)
#include <xmmintrin.h>
#endif

using Lanes = float __attribute__((vector_size(16)));

// Comparisons give masks for the choice: x > 1 ? x : one.
inline Lanes lanes(float value) {
    return Lanes{value, value, value, value};
}
inline Lanes magnitude(Lanes x) {
    return x < 0 ? -x : x;
}

// What isn't a number becomes `highest`.
inline Lanes limited(Lanes x, float lowest, float highest) {
#if defined(__SSE__)  // compilers make four instructions of each comparison with a constant
    return _mm_max_ps(_mm_min_ps(x, lanes(highest)), lanes(lowest));
#else
    x = x < highest ? x : lanes(highest);
    return x > lowest ? x : lanes(lowest);
#endif
}
inline Lanes limited(Lanes x, float bound) {
    return limited(x, -bound, bound);
}

// Without its fraction, as std::trunc.
inline Lanes truncated(Lanes x) {
    using Whole = int __attribute__((vector_size(16)));
    const auto hasFraction = magnitude(x) < 8388608.0f;
    return hasFraction ? __builtin_convertvector(__builtin_convertvector(hasFraction ? x : Lanes{}, Whole), Lanes) : x;
}

inline float sumOfLanes(Lanes x) {
    return (x[0] + x[2]) + (x[1] + x[3]);
}

// Four floats in a row, wherever they lie.
inline Lanes loadLanes(const float* first) {
    Lanes x;
    std::memcpy(&x, first, sizeof x);
    return x;
}
inline void storeLanes(float* first, Lanes x) {
    std::memcpy(first, &x, sizeof x);
}
