#include "engine/modules/instruments/analogue/analogueOscillators.h"

#include <cmath>

namespace Zov::N4::Analogue {

void OscillatorCores::addStep(Steps& steps, int core, float fraction, float height) {
    if (std::abs(height) <= 0.001f) return;
    Lanes heights{};
    heights[core] = height;
    steps.add(bandLimitedImpulseTable, fraction, heights);
}

bool OscillatorCores::wrap(int core, float frequency) {
    if (phase_[core] < 1) return false;
    if (beforeEdge_[core]) addStep(steps_, core, (phase_[core] - shape.edge) / frequency, shape.saw - 1);
    phase_[core] -= 1;
    addStep(steps_, core, phase_[core] / frequency, 1);
    beforeEdge_[core] = -1;
    return true;
}

// Also backwards, when the edge has moved across the phase.
void OscillatorCores::passEdge(int core, float frequency) {
    const bool before = beforeEdge_[core];
    if (before != (phase_[core] >= shape.edge)) return;
    addStep(steps_, core, (phase_[core] - shape.edge) / frequency, before ? shape.saw - 1 : 1 - shape.saw);
    beforeEdge_[core] = ~beforeEdge_[core];
}

// The integrators start where a triangle has them once it has settled.
AnalogueOsc1::AnalogueOsc1(bool quad) : OscillatorCores(quad) {
    for (int core = 0; core < cores_; ++core) {
        beforeEdge_[core] = 0;
        level_[core] = 0.681337f;
        square_[core] = -2.24575f;
    }
}

void AnalogueOsc1::enterSteps(Lanes frequencies) {
    syncTimes_ = lanes(-1);
    for (int core = 0; core < cores_; ++core) {
        const float frequency = frequencies[core];
        if (wrap(core, frequency)) {
            wrapped_ = true;
            syncTimes_[core] = std::max(1 - phase_[core] / frequency, 0.0f);
            addStep(turns_, core, phase_[core] / frequency, 6);
            beforeTurn_[core] = -1;
        }
        passEdge(core, frequency);
        if (beforeTurn_[core] && phase_[core] >= 0.5f) {
            addStep(turns_, core, (phase_[core] - 0.5f) / frequency, -6);
            beforeTurn_[core] = 0;
        }
    }
    if (cores_ == 1) syncTimes_ = lanes(syncTimes_[0]);
}

AnalogueOsc2::AnalogueOsc2(bool quad) : OscillatorCores(quad) {
    if (quad) beforeEdge_ = Flags{};
}

void AnalogueOsc2::place(int core, float phase) {
    phase_[core] = phase;
    level_[core] = std::lerp(phase >= shape.edge ? -0.5f : 0.5f, 0.5f - phase, shape.saw);
}

void AnalogueOsc2::randomizePhases(Noise& noise) {
    for (int core = 0; core < cores_; ++core) place(core, 0.1f + 0.8f * noise.unit());
}

// Moves on by a frame; cores with a time jump back to the start of their cycle at that moment.
void AnalogueOsc2::synchronise(Lanes frequencies, Lanes times) {
    for (int core = 0; core < cores_; ++core) {
        const float frequency = frequencies[core], time = times[core];
        phase_[core] += time < 0 ? frequency : frequency * time;
        if (time < 0) continue;
        wrap(core, frequency);
        passEdge(core, frequency);
        const float level = std::lerp(beforeEdge_[core] ? 0.5f : -0.5f, 0.5f - phase_[core], shape.saw);
        addStep(steps_, core, 1 - time, 0.5f - level);
        beforeEdge_[core] = -1;
        phase_[core] = (1 - time) * frequency;
    }
}

void AnalogueOsc2::enterSteps(Lanes frequencies) {
    for (int core = 0; core < cores_; ++core) {
        wrap(core, frequencies[core]);
        passEdge(core, frequencies[core]);
    }
}

}  // namespace Zov::N4::Analogue
