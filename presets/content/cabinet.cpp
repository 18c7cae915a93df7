// The responses of a rotating speaker in a room, one for each angle of its horn.
#include <cmath>
#include <numbers>
#include <numeric>

#include "presets/content/Wave.h"
#include "presets/content/content.h"

namespace {

constexpr int angles = 256, length = 760;
constexpr double pi = std::numbers::pi;

// The direct way and three walls, by ear. Where the horn points along a path, its sound comes earlier, brighter and
// louder.
constexpr struct Path {
    double direction, delay, gain;  // radians, frames
} paths[] = {{0, 30, 5}, {2.1, 170, 2.25}, {3.5, 290, 1.75}, {5, 430, 1.25}};

std::vector<double> response(double angle) {
    std::vector<double> sum(length);
    for (const Path& path : paths) {
        const double facing = std::cos(angle - path.direction);
        const double centre = path.delay - 16 * facing, reach = 5 - 2 * facing;
        std::vector<double> pulse(length);
        for (int i = 0; i < length; ++i)
            if (std::abs(i - centre) < reach) pulse[i] = 1 + std::cos(pi * (i - centre) / reach);
        const double scale = path.gain * (0.55 + 0.45 * facing) / std::reduce(pulse.begin(), pulse.end());
        for (int i = 0; i < length; ++i) sum[i] += scale * pulse[i];
    }
    return sum;
}

}  // namespace

void makeCabinet(const std::filesystem::path& folder) {
    Wave wave{.samples = {}, .rate = 48000, .loopFrames = length};
    for (int step = 0; step < angles; ++step) {
        const std::vector<double> values = response(2 * pi * step / angles);
        const double mean = std::reduce(values.begin(), values.end()) / length;
        for (const double value : values) wave.samples.push_back(static_cast<float>(value - mean));
    }
    wave.write(folder / "tonewheels/leslie760.wav");
}
