// The voices' low-frequency oscillators, advanced once per control tick.
#pragma once

#include <cstdint>

namespace Zov::Spectral {

struct LfoSettings {
    enum Mode { Sine, Triangle, SawUp, SawDown, Square, SampleHold, Drift };
    enum Sync { Free, Note, Tempo };

    int mode = Sine, sync = Free;
    float freeRate = 1;   // Hz
    float tempoRate = 1;  // cycles a quarter note
    float fadeIn = 0;     // seconds, 0 for none
    float fadeOut = 0;
};

class Lfo {
public:
    // A free one goes on at the phase that the instrument's own has reached.
    void start(const LfoSettings& settings, float freePhase, std::uint32_t seed);
    float advance(const LfoSettings& settings, float seconds, double beat);  // -1..1

private:
    float draw(std::uint32_t cycle) const;

    double phase_ = 0;  // in cycles, whole ones included
    float seconds_ = 0;
    std::uint32_t seed_ = 0;
    float value_ = 0;
};

}  // namespace Zov::Spectral
