// Seven oscillators from saw to square, each with a square an octave below: one on the note and six detuned.
#pragma once

#include "engine/dsp/ImpulseBuffer.h"
#include "engine/dsp/Noise.h"

namespace Zov::N4 {

// Each has two edges a cycle. All edges go as band-limited impulses into one leaky integrator, so a frame without an
// edge costs next to nothing.
class SuperOscillators {
public:
    static constexpr int impulseLength = 32;
    // A sinc with its corner at half the sample rate, made minimum-phase. The first call allocates.
    static const ImpulseTable<impulseLength>& impulseTable();

    SuperOscillators() : table_(impulseTable()) {}

    void start(Noise& noise);
    // `increment`: edges a frame; `detune` from 0 up; `shape` from saw at 0 to square at 1; `sub` is a level.
    void set(float increment, float detune, float shape, float sub);

    float nextOscillatorSample() {
        phase_ += increment_;
        while (phase_ > nextEdge_) passEdge();
        return level_ = level_ * (1 - increment_) + (impulses_.next() - leakOffset_ * increment_);
    }

private:
    static constexpr int centre = 6;

    void passEdge();

    const ImpulseTable<impulseLength>& table_;
    ImpulseBuffer<float, impulseLength> impulses_;
    float increment_ = 0, spread_ = 0, saw_ = 0, sub_ = 0, leakOffset_ = 0;
    // Times count from the centre's last edge to its next one at 1.
    float phase_ = 0, nextEdge_ = 0;
    int next_ = centre;
    std::array<float, centre> edges_{};
    std::array<float, centre + 1> heights_{}, subHeights_{};  // of each one's next edge
    float level_ = 0;
};

}  // namespace Zov::N4
