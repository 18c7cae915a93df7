// What both bass-line synthesizers are made of. The curves of their controls, all of a value 0..1, are by ear.
#pragma once

#include "engine/dsp/BandLimitedSteps.h"
#include "engine/modules/instruments/synths/voiceParts.h"
#include "framework/MidiEvent.h"

namespace Zov::N4::Bass {

// The lowest two notes only end notes.
inline bool startsBassNote(const MidiEvent& event) {
    return startsNote(event) && event.data1 > 1;
}

inline float hertzOf(float note) {
    return std::min(110 * std::exp2((note - 69) / 12), 8000.0f);
}
inline float hertzOf(const MidiEvent& start) {
    return hertzOf(static_cast<float>(start.data1) + static_cast<float>(start.transposition) + start.finePitch);
}

// The share of its way that a value covers each frame when it approaches its goal at e^exponent a second.
inline float approachShare(float exponent, float sampleRate) {
    return -std::expm1(-std::exp(exponent) / sampleRate);
}
inline float glideShare(float glide, float sampleRate) {
    return approachShare(5.5f - 4 * glide, sampleRate);
}
inline float decayShare(float decay, float sampleRate) {
    return approachShare(4.8f - 4.6f * decay, sampleRate);
}
inline float cutoffOf(float position, float sampleRate) {
    return 220 * std::exp(6 * position) / sampleRate;
}
// How much of a saw's slope the wave has. 1.5: a saw with its octave, 1: a saw, 0: a square.
inline float slopeOf(float wave) {
    return wave >= 0.5f ? 2 - 2 * wave : 1.5f - wave;
}
inline float gainOf(float level, float slope) {
    return level * level * (0.06f + 0.015f * slope);
}
inline float driveGainOf(float drive) {
    return 1 + 8 * drive * drive;
}
inline float clipLevelOf(float drive) {
    return drive >= 0.01f ? 4 : 40;
}
inline float volumeOf(int controllerValue) {
    return static_cast<float>(controllerValue * controllerValue) / (127 * 127);
}

// Gives the wave's change from frame to frame, for its owner to integrate: a steady fall, a jump at the start of each
// cycle, in which the sub-octave square takes part, and one near its middle.
struct Oscillator {
    float next(float increment, float slope, float subLevel) {
        phase -= increment;
        if (!pastMiddle && phase <= middle) {
            steps.add((middle - phase) / increment, slope - 1);
            pastMiddle = true;
        } else if (phase < 0) {
            steps.add(-phase / increment, sub + 1);
            sub = sub > 0 ? -sub : subLevel;
            phase += 1;
            pastMiddle = slope == 1;
            middle = slope < 1 ? 0.5f - 0.1f * slope * slope : 0.5f;
        }
        return steps.next() - increment * slope;
    }

    float phase = 0;  // runs from 1 down to 0
    float middle = 0.5f, sub = 0;
    bool pastMiddle = false;
    BandLimitedSteps steps;
};

// A resonant low-pass of two poles with a gentle third one behind it. The output has twice the input's level.
struct Filter {
    float process(float input, float cutoff, float damping) {
        const float x = input + previous, share = std::min(cutoff, 1.95f - 0.8f * damping);  // where it is stable
        previous = input;
        band += share * ((x - band) * damping + x - low);
        low += share * band;
        return smoothed += (low - smoothed) * std::min(2 * share, 1.0f);
    }

    float previous = 0, band = 0, low = 0, smoothed = 0;
};

}  // namespace Zov::N4::Bass
