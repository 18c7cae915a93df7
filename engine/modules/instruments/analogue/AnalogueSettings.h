// What AnaloguePoly's parameters come to, as its voices read them.
#pragma once

#include "engine/modules/instruments/analogue/analogueParameters.h"

namespace Zov::N4::Analogue {

// Where modulation goes.
namespace To {
// clang-format off
enum Destination : int {
    Nowhere, Pitch, Shape1, Shape2, Pitch1, Pitch2, Cutoff, QuadDetune, Level, Pan, Rate1, Rate2, Mix1, Mix2,
    MixRing, Count
};
// clang-format on
}  // namespace To

// A tick is a millisecond. Pitches and cutoffs are natural logarithms, of cycles and of radians a frame. The curves are
// by ear.
struct Settings {
    Settings() = default;
    Settings(const Values& stored, float sampleRate, double tempo);

    struct Oscillator {
        float pitch;  // at MIDI note 84
        float shape, envelopeToShape, quadDetune;
        bool quad;
    };
    struct Envelope {
        float attack, decay, release;  // share of the way each tick
        float sustain;
    };
    struct Slope {
        float direction, ticks;  // direction: +-1, or 0 for a level line
    };
    struct Lfo {
        bool synced, drifts;
        float rate, fade;  // 0..1
        float depth;
        int destination;
    };
    enum Source : int { Envelope1, Envelope2, Oscillator1, Oscillator2 };

    float sampleRate = 44100, tempo = 120;
    int tickFrames = 44;
    float bend = 0;  // the module's own

    bool doubles;
    float doublingShift, doublingSpeed;  // semitones that the voice goes up; of the copy while it crossfades
    float glide;

    Oscillator oscillators[2];
    bool osc2IsLow, syncs;
    float osc2Phase;
    float levels[3];  // Osc 1, Osc 2, ring
    float drive, driveBias;

    float cutoff, damping, poles, resonatorDrive, cascadeFactor, filterAmount, keytrack;

    Envelope envelopes[2];
    float env3Start, env3StartTicks, env3Scale;
    Slope env3Slopes[2];
    int env3Destination;

    Lfo lfos[2];
    float lfo1Scale;
    int modSource, modDestination;
    float modDepth;

    float ampShape, level, width, velocityToAmp, velocityToCutoff;
};

}  // namespace Zov::N4::Analogue
