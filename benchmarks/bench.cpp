#include "benchmarks/bench.h"

#ifdef __x86_64__
#include <immintrin.h>
#else
#include <arm_neon.h>
#endif

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <utility>
#include <vector>

#include "engine/dsp/Lanes.h"
#include "synth/clones.h"

namespace {

// Filled by static objects, therefore made at first use.
std::vector<std::pair<std::string, std::function<void()>>>& benchmarks() {
    static std::vector<std::pair<std::string, std::function<void()>>> all;
    return all;
}

bool allReached = true;

constexpr int chains = 12;  // independent sums: enough to hide how long one addition takes
constexpr int rounds = 10000;

#ifdef __x86_64__

__attribute__((target("avx2,fma"))) void multiplyAddWide() {
    __m256 sums[chains] = {};
    __m256 factor = _mm256_set1_ps(0.5f);
    for (int round = 0; round < rounds; ++round) {
#pragma GCC unroll 12
        for (__m256& sum : sums) {
            sum = _mm256_fmadd_ps(sum, factor, factor);
            asm volatile("" : "+x"(sum));
        }
    }
}

void multiplyAdd(Lanes& sum, Lanes factor) {
    sum = sum * factor + factor;
}

#else  // ARM64 has none that are wider
constexpr void (*multiplyAddWide)() = nullptr;

void multiplyAdd(Lanes& sum, Lanes factor) {
    sum = vfmaq_f32(sum, factor, factor);  // adds in place: to anything else it would need a copy first
}

#endif

void multiplyAddNarrow() {
    Lanes sums[chains] = {};
    Lanes factor = lanes(0.5f);
    for (int round = 0; round < rounds; ++round) {
#pragma GCC unroll 12
        for (Lanes& sum : sums) {
            multiplyAdd(sum, factor);
            asm volatile("" : "+x"(sum));
        }
    }
}

}  // namespace

Benchmark::Benchmark(std::string name, std::function<void()> run) {
    benchmarks().emplace_back(std::move(name), std::move(run));
}

void show(const std::string& name, double value, const std::string& unit, Goal goal) {
    std::printf("%-48s %10.4g ", name.c_str(), value);
    if (std::isfinite(goal.least) || std::isfinite(goal.most)) {
        const bool reached = value >= goal.least && value <= goal.most;  // not when NaN
        allReached = allReached && reached;
        char text[40];
        if (std::isfinite(goal.least)) std::snprintf(text, sizeof text, "at least %g", goal.least);
        if (std::isfinite(goal.most)) std::snprintf(text, sizeof text, "at most %g", goal.most);
        std::printf("%-28s %-16s %s\n", unit.c_str(), text, reached ? "ok" : "short");
    } else {
        std::printf("%s\n", unit.c_str());
    }
    std::fflush(stdout);
}

double secondsPerCall(const std::function<void()>& work) {
    using Clock = std::chrono::steady_clock;
    const auto measure = [&](long calls) {
        const auto start = Clock::now();
        for (long i = 0; i < calls; ++i) work();
        return std::chrono::duration<double>(Clock::now() - start).count();
    };
    long calls = 1;
    while (measure(calls) < 0.01) calls *= 2;
    double best = measure(calls);
    for (int i = 0; i < 20; ++i) best = std::min(best, measure(calls));
    return best / calls;
}

double coreShare(double seconds, int frames, double sampleRate) {
    return 100 * seconds * sampleRate / frames;
}

double peakMultiplyAdds() {
    const bool wide = Zov::Spectral::hasAvx2();
    const double seconds = secondsPerCall(wide ? multiplyAddWide : multiplyAddNarrow);
    return double(rounds) * chains * (wide ? 8 : 4) / seconds;
}

// Additions that wait for each other take a cycle each. The runs are so short that some go undisturbed on any machine.
double clockRate() {
    using Clock = std::chrono::steady_clock;
    constexpr int additions = 200000;
    auto best = Clock::duration::max();
    for (int run = 0; run < 100; ++run) {
        const auto start = Clock::now();
        unsigned long sum = 0;
#pragma GCC unroll 8
        for (int i = 0; i < additions; ++i) {
            sum += sum;
            asm volatile("" : "+r"(sum));
        }
        best = std::min(best, Clock::now() - start);
    }
    return additions / std::chrono::duration<double>(best).count();
}

int main(int argc, char** argv) {
    const std::string wanted = argc > 1 ? argv[1] : "";
    std::printf("%-48s %10.4g %s\n", "this machine's peak, one core", peakMultiplyAdds() / 1e9,
                "10^9 multiply-adds per second");
    bool found = false;
    for (const auto& [name, run] : benchmarks()) {
        if (name.find(wanted) == std::string::npos) continue;
        found = true;
        run();
    }
    if (!found && !wanted.empty()) {
        std::fprintf(stderr, "There is no benchmark %s. There are:", wanted.c_str());
        for (const auto& [name, run] : benchmarks()) std::fprintf(stderr, " %s", name.c_str());
        std::fprintf(stderr, "\n");
        return 2;
    }
    return allReached ? 0 : 1;
}
