#include "framework/realtime.h"

#ifdef __SSE__
#include <xmmintrin.h>
#endif

namespace {

// Otherwise a loaded library allocates it when a thread first asks: in the render call.
[[gnu::tls_model("initial-exec")]] thread_local int renderDepth = 0;

#ifdef __SSE__
unsigned floatingPointMode() {
    return _mm_getcsr();
}
void setFloatingPointMode(unsigned mode) {
    _mm_setcsr(mode);
}
constexpr unsigned flushDenormals = 0x8040;  // results and operands
#elif defined(__aarch64__)
unsigned floatingPointMode() {
    std::uint64_t mode;
    asm volatile("mrs %0, fpcr" : "=r"(mode));
    return static_cast<unsigned>(mode);  // there is nothing in its upper half
}
void setFloatingPointMode(unsigned mode) {
    asm volatile("msr fpcr, %0" : : "r"(std::uint64_t{mode}));
}
constexpr unsigned flushDenormals = 1 << 24;
#endif

}  // namespace

RenderScope::RenderScope() : floatingPointMode_(floatingPointMode()) {
    setFloatingPointMode(floatingPointMode_ | flushDenormals);
    ++renderDepth;
}

RenderScope::~RenderScope() {
    --renderDepth;
    setFloatingPointMode(floatingPointMode_);
}

bool RenderScope::active() {
    return renderDepth > 0;
}

int engineRand() {
    // A counter, well mixed: threads share one sequence without waiting for each other.
    static std::atomic<std::uint32_t> counter{1};
    std::uint32_t x = counter.fetch_add(0x9E3779B9u, std::memory_order_relaxed);
    x = (x ^ x >> 16) * 0x85EBCA6Bu;
    x = (x ^ x >> 13) * 0xC2B2AE35u;
    return static_cast<int>((x ^ x >> 16) >> 17);
}
