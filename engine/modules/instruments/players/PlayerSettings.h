// What both sample players tell their voices alike: pitch, filter, envelopes and level.
#pragma once

#include "engine/dsp/WorkBuffer.h"
#include "engine/modules/instruments/players/envelopes.h"
#include "framework/MidiEvent.h"
#include "framework/kxStreamInfo.h"

namespace Zov::N4 {

// Any thread may set what is Relaxed.
struct PlayerSettings {
    // Parameters that mean the same in both players and stand in the same order.
    enum Filter : int {
        FiltOn,
        FiltMode,
        Cutoff,
        Reso,
        FiltAttack,
        FiltHold,
        FiltDecay,
        FiltSustain,
        FiltRelease,
        FiltEnvDepth,
        FiltEnvVel
    };
    enum Amplitude : int { Attack, Hold, Decay, Sustain, Release, Level, VelSens };

    void prepare(const kxStreamInfo& stream);  // before the parameters are applied again
    void setFilter(int parameter, float x);
    void setAmplitude(int parameter, float x);  // Level is the player's own
    void setPitch(float semitones, float bendRange);
    void setBend(const MidiEvent& event);  // a pitch event of the patch
    void resetBend();
    void glideCutoff(int frames);  // audio thread, at the start of a block
    void settleCutoff() { cutoff = cutoffTarget_; }
    void changed() { version = version + 1; }

    Relaxed<int> version = 0;  // changes with every setting
    Relaxed<float> inverseRate = 1 / 44100.f;
    Relaxed<float> totalSemis = 0.0f, level = 1.0f, decay = 0.5f;
    Relaxed<bool> filterOn = true;
    Relaxed<int> filterMode = 0;
    Relaxed<float> damping = 0.5f, filterEnvDepth = 0.0f;
    EnvelopeParams filterEnv, ampEnv;

    // The audio thread's.
    float cutoff = 0;  // natural logarithm of radians for each output frame
    WorkBuffer left, right;

private:
    void updatePitch() { totalSemis = bend_ * bendRange_ + semis_ + extraSemis_; }

    Relaxed<float> semis_ = 0.0f, bendRange_ = 12.0f, bend_ = 0.0f, extraSemis_ = 0.0f;
    Relaxed<float> cutoffTarget_ = 0.0f, resonance_ = 0.1f;
};

}  // namespace Zov::N4
