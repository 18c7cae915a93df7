// Functions compiled several times: plainly, for processors with AVX2 and fused multiply-adds, and with AVX-512.
#pragma once

namespace Zov::Spectral {

#ifdef __x86_64__

inline bool hasAvx2() {
    return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma");
}

// Processors from before VBMI2 lower their clock for vectors this wide, which would slow down the whole host.
inline bool hasAvx512() {
    return hasAvx2() && __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512vl") &&
           __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vbmi2");
}

// Avx2<f>::call does what f does. Everything that f calls and whose body is visible is compiled into it anew.
template <auto function>
struct Avx2;

template <typename... Arguments, void (*function)(Arguments...)>
struct Avx2<function> {
    [[gnu::target("avx2,fma"), gnu::flatten]] static void call(Arguments... arguments) { function(arguments...); }
};

template <auto function>
struct Avx512;

template <typename... Arguments, void (*function)(Arguments...)>
struct Avx512<function> {
    [[gnu::target("avx2,fma,avx512f,avx512vl,avx512dq,prefer-vector-width=512"), gnu::flatten]] static void call(
        Arguments... arguments) {
        function(arguments...);
    }
};

#else  // the plain version uses the vectors that every ARM64 processor has

constexpr bool hasAvx2() {
    return false;
}
constexpr bool hasAvx512() {
    return false;
}

template <auto function>
struct Avx2 {
    static constexpr auto call = function;
};
template <auto function>
using Avx512 = Avx2<function>;

#endif

// The function in the widest vectors that this processor has.
template <auto function>
auto widest() {
    return hasAvx512() ? Avx512<function>::call : hasAvx2() ? Avx2<function>::call : function;
}

}  // namespace Zov::Spectral
