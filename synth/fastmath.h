// Elementary functions that compilers turn into vector code: no branches, no calls.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "engine/dsp/sines.h"

namespace Zov::Spectral {

// 2^x within 1e-7 of the value, for x in -126..126 and clamped there.
inline float exp2Of(float x) {
    x = x < -126 ? -126.0f : x > 126 ? 126.0f : x;
    constexpr float rounding = 12582912.0f;  // leaves the nearest whole number in the lowest bits
    const float shifted = x + rounding;
    const float f = x - (shifted - rounding);
    const float mantissa =
        1.0f + f * (0.693147f + f * (0.2402212f + f * (0.0555071f + f * (0.00967554f + f * 0.00132765f))));
    const std::uint32_t exponent = std::bit_cast<std::uint32_t>(shifted) << 23;
    return std::bit_cast<float>(std::bit_cast<std::uint32_t>(mantissa) + exponent);
}

// log2 within 1e-7, for normal x above 0.
inline float log2Of(float x) {
    const std::uint32_t bits = std::bit_cast<std::uint32_t>(x);
    const std::int32_t exponent = static_cast<std::int32_t>(bits - 0x3F3504F3) >> 23;  // mantissa in 0.707..1.414
    const float t = std::bit_cast<float>(bits - (static_cast<std::uint32_t>(exponent) << 23)) - 1;
    const float p =
        t *
        (1.44269477f +
         t * (-0.72135715f +
              t * (0.48093945f + t * (-0.36008719f +
                                      t * (0.28670735f + t * (-0.25006923f + t * (0.23689129f + t * -0.14574503f)))))));
    return static_cast<float>(exponent) + p;
}

inline float powerOf(float base, float exponent) {
    return exp2Of(exponent * log2Of(base));
}

// sin(2 pi x) within 1e-6, for x within a few thousand turns.
inline float sineOf(float turns) {
    constexpr float rounding = 12582912.0f;
    turns -= 0.25f;
    const float t = turns - ((turns + rounding) - rounding);  // -0.5..0.5
    const float u = 0.25f - (t < 0 ? -t : t);
    const float s = u * u;
    return u * (s * (s * (s * (s * 39.5367056f - 76.5497822f) + 81.6010041f) - 41.3416550f) + 6.28318516f);
}

inline float clamp01(float x) {
    return x < 0 ? 0.0f : x > 1 ? 1.0f : x;
}

// 0..1, the same for the same number every time.
inline float hash01(std::uint32_t n) {
    n = (n ^ (n >> 16)) * 0x7FEB352Du;
    n = (n ^ (n >> 15)) * 0x846CA68Bu;
    n ^= n >> 16;
    return static_cast<float>(static_cast<std::int32_t>(n >> 8)) * (1.0f / 16777216);
}

// From one value to another as the share goes from 0 to 1, slowly at both ends.
inline float eased(float from, float to, float share) {
    return from + (to - from) * smoothStep(share);
}

// A smooth random walk through 0..1 that visits a new value with every whole position.
inline float wander(std::uint32_t seed, float position) {
    const float whole = std::floor(position);
    const std::uint32_t at = seed + static_cast<std::uint32_t>(static_cast<std::int32_t>(whole));
    return eased(hash01(at), hash01(at + 1), position - whole);
}

}  // namespace Zov::Spectral
