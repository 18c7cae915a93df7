// What the drum synthesizer's sound modules are made of.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <utility>

#include "engine/dsp/FixedPhase.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/standardFrames.h"
#include "engine/modules/instruments/drums/DrumWaves.h"

namespace Zov::N4 {

// What a hit gives its modules when they start.
struct DrumStart {
    // Factors for each frame, for what falls by e^logRate nepers a second, by 0.3 times as many, and for a way that is
    // gone in 0.3 ms at 0 and in 3 s at 1.
    float falling(float logRate) const { return std::exp(-std::exp(logRate) / sampleRate); }
    float decaying(float logRate) const { return std::exp(-0.3f * std::exp(logRate) / sampleRate); }
    float gliding(float setting) const { return falling(8.16f - 9.21f * setting); }

    // For each frame of a way from 0 to 1.
    float rampStep(float seconds) const { return seconds * sampleRate > 1 ? 1 / (seconds * sampleRate) : 1; }
    // Noise is read by frames, which makes it a little higher at 48 than at 44.1 kHz, but not at their multiples.
    float noiseSpeed() const { return standardFrames(sampleRate); }

    float sampleRate;
    float pitch;             // ratio
    const DrumWaves* waves;  // may be null
    Noise& random;
};

// A module's level: held, then decaying.
struct DrumAmplitude {
    void start(float holdSeconds, float decayFactor, float sampleRate) {
        level = 1;
        decay = decayFactor;
        holdFrames = static_cast<int>(holdSeconds * sampleRate) + 1;
        isOn = true;
        isEnding = false;
    }
    bool holds() {  // once for each frame
        if (holdFrames == 0) return false;
        --holdFrames;
        return true;
    }
    float next() { return holds() ? level : level *= decay; }
    void end(float factor) {
        decay = std::min(decay, factor);
        holdFrames = 0;
        isEnding = true;
    }

    float level = 0, decay = 0;
    int holdFrames = 0;
    bool isOn = false, isEnding = false;
};

// Rises in a straight line and stays at 1.
struct FadeIn {
    float next() { return level = std::min(level + step, 1.0f); }
    float step = 1, level = 0;
};

// Starts up to 32 times as high and settles at 1. `compensation` keeps the loudness.
struct Spike {
    Spike() = default;
    Spike(float amount, float keptFactor)
        : excess(31 * amount), kept(keptFactor), compensation(1 / (15 * amount + 1)) {}
    float next() { return 1 + std::exchange(excess, excess * kept); }
    float excess = 0, kept = 0, compensation = 1;
};

// The first quarter of a parabola's wave, for a `way` of 0..1: leads from silence to where an oscillator starts.
inline float attackCurve(float way) {
    return 1 - (1 - way) * (1 - way);
}

using FixedPhases = FixedPhase __attribute__((vector_size(16)));

// For up to 2^31 cycles in either direction.
inline FixedPhases toPhases(Lanes cycles) {
    using Ints = std::int32_t __attribute__((vector_size(16)));
    const Lanes part = cycles - __builtin_convertvector(__builtin_convertvector(cycles, Ints), Lanes);
    return reinterpret_cast<FixedPhases>(__builtin_convertvector(part * 0x1p31f, Ints)) << 1;
}

// The wave of every oscillator: nearly a sine, upside down.
class DrumWaveTable {
public:
    DrumWaveTable();
    float operator()(FixedPhase phase) const {
        const Point& point = points_[phase >> fractionBits];
        return point.value + point.slope * static_cast<float>(static_cast<std::int32_t>(phase & fractionMask));
    }
    Lanes operator()(FixedPhases phases) const {
        using Ints = std::int32_t __attribute__((vector_size(16)));
        using Pairs = double __attribute__((vector_size(16)));  // a point is fetched as one piece
        const FixedPhases places = phases >> fractionBits;
        const auto fetch = [&](int lane) { return std::bit_cast<double>(points_[places[lane]]); };
        const auto low = reinterpret_cast<Lanes>(Pairs{fetch(0), fetch(1)}),
                   high = reinterpret_cast<Lanes>(Pairs{fetch(2), fetch(3)});
        return __builtin_shufflevector(low, high, 0, 2, 4, 6) +
               __builtin_shufflevector(low, high, 1, 3, 5, 7) *
                   __builtin_convertvector(reinterpret_cast<Ints>(phases & fractionMask), Lanes);
    }

private:
    static constexpr int fractionBits = 22;
    static constexpr FixedPhase fractionMask = (1 << fractionBits) - 1;
    struct Point {
        float value, slope;
    };
    std::array<Point, 1 << (32 - fractionBits)> points_;
};
extern const DrumWaveTable drumWave;

// Noise around a frequency: a wave of noise around 100 Hz, read at that many hundredths of its speed.
class NoiseReader {
public:
    void start(const DrumStart& start) {
        wave_ = &start.waves->rumble;
        cursor_.start(*wave_, 0);
        stepPerHertz_ = 0.01f * start.noiseSpeed();
    }
    float next(float hertz) {
        const float value = cursor_.mono(*wave_);
        cursor_.advance(hertz * stepPerHertz_);
        return value;
    }

private:
    const DrumWaves::Wave* wave_ = nullptr;
    WaveCursor cursor_;
    float stepPerHertz_ = 0;
};

// For a base above 0, within 0.03 %: rational approximations of log2 and 2^x on the bits of a float.
inline float fastPower(float base, float exponent) {
    const auto bits = std::bit_cast<std::int32_t>(base);
    const auto mantissa = std::bit_cast<float>((bits & 0x007FFFFF) | 0x3F000000);
    const float logarithm = (static_cast<float>(bits) * 0x1p-23f - 124.22552f - 1.4980303f * mantissa) -
                            1.72588f / (0.35208872f + mantissa);
    const float y = std::max(exponent * logarithm, -126.0f);
    const float fraction = y - static_cast<float>(static_cast<int>(y)) + (y < 0 ? 1.0f : 0.0f);
    return std::bit_cast<float>(static_cast<std::int32_t>(
        0x1p23f * ((y + 121.274055f - 1.4901291f * fraction) + 27.728024f / (4.8425255f - fraction))));
}

// Pushes the peaks out and the middle in, until it turns over.
inline Lanes driveShape(Lanes x, float amount) {
    const float k = 6.6667f * amount * amount;
    return limited((1 - k + 1.5f * k * magnitude(x)) * x, 1);
}

class DrumBiquad {
public:
    // Frequencies are fractions of the sample rate.
    static DrumBiquad lowPass(double frequency, double quality);
    static DrumBiquad highPass(double frequency, double quality);
    static DrumBiquad firstOrderHighPass(double frequency);

    using Pair = double __attribute__((vector_size(16)));  // left and right
    Pair next(Pair in) {
        const Pair w = (in - a2 * w2) - a1 * w1, out = b0 * w + (b1 * w1 + b2 * w2);
        w2 = std::exchange(w1, w);
        return out;
    }

    double b0 = 1, b1 = 0, b2 = 0, a1 = 0, a2 = 0;  // lets all through
    Pair w1{}, w2{};
};

}  // namespace Zov::N4
