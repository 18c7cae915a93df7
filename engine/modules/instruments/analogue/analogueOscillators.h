// The two oscillators of AnaloguePoly. Each has one core or four, side by side in lanes. A core integrates its slope
// and its band-limited jumps, with a leak at a tenth of its frequency.
#pragma once

#include <bit>
#include <cstdint>

#include "engine/dsp/BandLimitedSteps.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/Noise.h"

namespace Zov::N4::Analogue {

// -1: an oscillator's first shape, 0: saw, 1: square, towards 2: an ever narrower pulse.
struct Shape {
    explicit Shape(float position = 0) {
        position = std::clamp(position, -1.0f, 1.99f);
        first = std::max(-position, 0.0f);
        saw = std::clamp(1 - position, 0.0f, 1.0f);
        edge = std::max(position / 2, 0.5f);
    }
    float first, saw;  // shares
    float edge;        // the phase at which the pulse falls
};

// What both have: the saw and pulse. Frequencies are cycles a frame, within 1e-8..0.15, and 0 for a core that is off.
class OscillatorCores {
public:
    int cores() const { return cores_; }
    Shape shape;

protected:
    using Flags = std::int32_t __attribute__((vector_size(16)));  // -1 or 0, as comparisons give them
    using Steps = ImpulseBuffer<Lanes, 16>;

    explicit OscillatorCores(bool quad) : cores_(quad ? 4 : 1) {}

    static bool any(Flags flags) {
        const auto halves = std::bit_cast<std::array<std::uint64_t, 2>>(flags);
        return halves[0] | halves[1];
    }
    static void addStep(Steps& steps, int core, float fraction, float height);

    Flags needsStep() const { return (phase_ >= 1) | (beforeEdge_ == (phase_ >= shape.edge)); }
    bool wrap(int core, float frequency);  // false when the cycle isn't over
    void passEdge(int core, float frequency);

    int cores_;
    Lanes phase_{}, level_{};
    Flags beforeEdge_ = {-1, -1, -1, -1};
    Steps steps_;
};

// Its first shape is a triangle.
class AnalogueOsc1 : public OscillatorCores {
public:
    explicit AnalogueOsc1(bool quad = false);

    float render(Lanes frequencies) {
        phase_ += frequencies;
        wrapped_ = false;
        if (any(needsStep() | (beforeTurn_ & (phase_ >= 0.5f)))) enterSteps(frequencies);
        square_ = square_ * (1 - frequencies) + turns_.next();
        const Lanes change = (steps_.next() - frequencies * shape.saw) * (1 - shape.first);
        level_ = level_ * (1 - 0.1f * frequencies) + (change - shape.first * square_ * frequencies);
        return sumOfLanes(level_);
    }

    // For each core of Osc 2: how much of the last frame had passed when its master began a cycle, or -1. Null when
    // none did.
    const Lanes* syncTimes() const { return wrapped_ ? &syncTimes_ : nullptr; }

private:
    void enterSteps(Lanes frequencies);

    Flags beforeTurn_{};
    Lanes square_{}, syncTimes_{};  // the triangle's slope
    Steps turns_;
    bool wrapped_ = false;
};

// Its first shape is noise: random levels joined by straight lines.
class AnalogueOsc2 : public OscillatorCores {
public:
    explicit AnalogueOsc2(bool quad = false);

    // Once the first shape is set: the one for a single core, the other for four.
    void startPhase(float phase) { place(0, phase); }
    void randomizePhases(Noise& noise);

    float render(Lanes frequencies, float noise, const Lanes* syncTimes) {
        if (syncTimes)
            synchronise(frequencies, *syncTimes);
        else
            phase_ += frequencies;
        if (any(needsStep())) enterSteps(frequencies);
        level_ = level_ * (1 - 0.1f * frequencies) + (steps_.next() - frequencies * shape.saw);

        noisePhase_ += noiseRate;
        if (noisePhase_ >= 1) {
            noisePhase_ -= 1;
            noiseFrom_ = noiseTo_;
            noiseTo_ = noise;
        }
        const float tone = sumOfLanes(level_), hiss = noiseFrom_ + (noiseTo_ - noiseFrom_) * noisePhase_;
        return tone + (hiss * static_cast<float>(cores_) - tone) * shape.first;
    }

    float noiseRate = 0;  // new levels a frame, at most 1

private:
    void place(int core, float phase);
    void synchronise(Lanes frequencies, Lanes times);
    void enterSteps(Lanes frequencies);

    float noisePhase_ = 1, noiseFrom_ = 0, noiseTo_ = 0;
};

}  // namespace Zov::N4::Analogue
