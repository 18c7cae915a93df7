// The phase of an LFO that runs freely or follows the song without ever jumping.
#pragma once

#include "engine/dsp/songPhase.h"

// A cycle runs from -1 to 1. Following the song, the phase is 0 at bar 1, or `shift` cycles further. Each block begins
// with run(), follow() or meet().
class SongLfo {
public:
    void restart() { phase_ = 0; }

    void run(double cyclesPerFrame) { step_ = 2 * cyclesPerFrame; }

    // Runs faster, slower or even backwards so as to reach the song's phase on the shorter way: the distance shrinks
    // to a third in about a quarter of a second.
    void follow(const kxStreamInfo& stream, double cyclesPerQuarterNote, double shift = 0) {
        run(cyclesPerQuarterNote * stream.quarterNotesPerSample());
        step_ += wrapped(target(stream, cyclesPerQuarterNote, shift) - phase_) * 4 / stream.sampleRate();
    }

    // Takes the song's phase at once, for blocks in which nothing is heard.
    void meet(const kxStreamInfo& stream, double cyclesPerQuarterNote, double shift = 0) {
        run(cyclesPerQuarterNote * stream.quarterNotesPerSample());
        phase_ = target(stream, cyclesPerQuarterNote, shift);
    }

    float advance(int frames = 1) {  // the new phase
        phase_ += step_ * frames;
        if (std::abs(phase_) > 1) [[unlikely]]
            phase_ = wrapped(phase_);
        return phase();
    }
    float phase() const { return static_cast<float>(phase_); }

private:
    static double wrapped(double phase) { return 2 * SongStep(0.5 * phase + 0.5).passed - 1; }
    static double target(const kxStreamInfo& stream, double cyclesPerQuarterNote, double shift) {
        return wrapped(2 * (songTime(stream) * cyclesPerQuarterNote + shift));
    }

    double phase_ = 0, step_ = 0;  // in floats the slowest rates would be out of tune, or stand still
};
