// The noises and cymbals that the drum synthesizer plays from. All by ear.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include "engine/dsp/Noise.h"
#include "presets/content/Wave.h"
#include "presets/content/content.h"

namespace {

constexpr int rate = 44100, densities = 12;
constexpr double pi = std::numbers::pi;

using Signal = std::vector<float>;

void write(const std::filesystem::path& folder, const std::string& name, Signal samples, int channels) {
    const float peak = std::abs(std::ranges::max(samples, {}, [](float x) { return std::abs(x); }));
    for (float& x : samples) x *= 0.9f / peak;
    Wave{std::move(samples), channels, rate, Wave::Int16}.write(folder / "drums/Noises" / (name + ".wav"));
}

std::string numbered(const char* name, int number) {
    return name + std::to_string(100 + number).substr(1);
}

// One second, in which every sine ends where it began.
Signal rumble(Noise& random) {
    std::vector<double> cycle(rate);
    for (int i = 0; i < rate; ++i) cycle[i] = std::sin(2 * pi * i / rate);
    Signal sum(rate);
    for (int hertz = 50; hertz <= 200; ++hertz)
        for (int i = 0, start = static_cast<int>(random.unit() * rate); i < rate; ++i)
            sum[i] += static_cast<float>(cycle[(start + hertz * i) % rate]);
    return sum;
}

// White noise in which only a share of the values isn't 0.
Signal sparseNoise(double share, Noise& random) {
    Signal noise(2 * 88200);
    for (float& x : noise) x = random.unit() <= share ? random.bipolar() : 0;
    return noise;
}

// The edges of six square waves, at whole numbers of Hertz so that a second of them loops. About -1..1.
Signal metal(double lowest, int frames) {
    Signal edges(2 * frames);
    for (int channel = 0; channel < 2; ++channel)
        for (const double ratio : {1.0, 1.23, 1.34, 1.65, 1.95, 2.15}) {
            const std::int64_t hertz = std::lround(lowest * ratio * (channel == 0 ? 1 : 1.012));
            const auto start = static_cast<std::int64_t>(ratio * 7 * rate);
            const auto square = [&](int frame) { return (start + hertz * frame) % rate < rate / 2 ? 0.25f : -0.25f; };
            for (int i = 0; i < frames; ++i) edges[2 * i + channel] += square(i + 1) - square(i);
        }
    return edges;
}

// Metal and noise that die away, and are faded out at the end of the file.
Signal cymbal(double lowest, int frames, double decaySeconds, float noiseShare, Noise& random) {
    Signal sound = metal(lowest, frames);
    for (int i = 0; i < frames; ++i) {
        const auto level =
            static_cast<float>(std::exp(-i / (decaySeconds * rate)) * std::min(1.0, 4.0 * (frames - 1 - i) / frames));
        for (float& x : std::span(&sound[2 * i], 2)) x = level * std::lerp(x, 0.5f * random.bipolar(), noiseShare);
    }
    return sound;
}

}  // namespace

void makeDrumWaves(const std::filesystem::path& folder) {
    Noise random;
    write(folder, "NoiseBand100Hz", rumble(random), 1);
    for (int i = 0; i < densities; ++i) {
        const float noiseShare = 0.1f + 0.05f * static_cast<float>(i);
        write(folder, numbered("NoiseBand", i), sparseNoise(std::exp2((i - 11) / 1.5), random), 2);
        write(folder, numbered("OP", i), cymbal(810, 45061, 0.25, noiseShare, random), 2);
        write(folder, numbered("RD", i), cymbal(610, 56623, 0.45, noiseShare, random), 2);
    }
    for (int i = 0; i < 5; ++i) write(folder, numbered("CY", i), metal(540 + 95 * i, rate), 2);
    write(folder, "CY05", cymbal(860, rate / 2, 0.05, 0.4f, random), 2);
    write(folder, "CY06", cymbal(570, 3 * rate, 0.6, 0.5f, random), 2);
}
