// A place in a cycle as 32 bits: it wraps by itself, backwards too, and never loses precision.
#pragma once

#include <cstdint>

using FixedPhase = std::uint32_t;

// For up to 2^31 cycles in either direction.
inline FixedPhase toPhase(float cycles) {
    return static_cast<FixedPhase>(static_cast<std::int64_t>(cycles * 0x1p32f));
}

// 0 up to 1 in the first half of the cycle, -1 up to 0 in the second.
inline float bipolarRamp(FixedPhase phase) {
    return static_cast<float>(static_cast<std::int32_t>(phase)) * 0x1p-31f;
}
