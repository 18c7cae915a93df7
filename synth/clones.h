// Functions compiled twice: plainly, and for processors with AVX2 and fused multiply-adds.
#pragma once

namespace Zov::Spectral {

inline bool hasAvx2() {
    return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma");
}

// Avx2<f>::call does what f does. Everything that f calls and whose body is visible is compiled into it anew.
template <auto function>
struct Avx2;

template <typename... Arguments, void (*function)(Arguments...)>
struct Avx2<function> {
    [[gnu::target("avx2,fma"), gnu::flatten]] static void call(Arguments... arguments) { function(arguments...); }
};

}  // namespace Zov::Spectral
