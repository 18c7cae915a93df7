// What benchmarks are written with. A file declares each of its own like this:
//
//     const Benchmark reverb("reverb", [] {
//         StereoReverb reverb(48000);
//         const double seconds = secondsPerCall([&] { reverb.process(buffer, 512); });
//         show("reverb, stereo", coreShare(seconds, 512, 48000), "% of a core", atMost(1));
//     });
#pragma once

#include <functional>
#include <limits>
#include <string>

// Runs when ./bench is called without a name or with a part of this one.
struct Benchmark {
    Benchmark(std::string name, std::function<void()> run);
};

struct Goal {
    double least = -std::numeric_limits<double>::infinity();
    double most = std::numeric_limits<double>::infinity();
};
inline Goal atLeast(double value) {
    return {.least = value};
}
inline Goal atMost(double value) {
    return {.most = value};
}

// Prints a figure and, where it has a goal, whether it reaches it.
void show(const std::string& name, double value, const std::string& unit, Goal goal = {});

// The shortest of several measurements: what the work costs when nothing disturbs it.
double secondsPerCall(const std::function<void()>& work);

// How much of a core it takes, in percent, to compute so many frames in so many seconds again and again.
double coreShare(double seconds, int frames, double sampleRate);

// What one core can do at best: single-precision multiply-adds per second in vectors of 256 bits, on ARM64 of 128.
// Work that is divided by it compares across machines. Measured anew at each call, to follow the core's clock.
double peakMultiplyAdds();

// The core's clock cycles per second, measured anew at each call.
double clockRate();
