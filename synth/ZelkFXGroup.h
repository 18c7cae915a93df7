// The effects after the synth: distortion, chorus or phaser, delay and reverb, then volume, width and a limiter.
#pragma once

#include "engine/core/N4MidiPart.h"
#include "engine/dsp/Glide.h"

class ZelkFXGroup final : public Zov::N4::N4MidiPart {
public:
    enum Parameter : int { Volume, Width, DistOn, ModOn, ModType, DelayOn, ReverbOn, MuteFX, ParameterCount };
    enum Child : int { Distortion, Chorus, Phaser, Delay, Reverb, ChildCount };

    ZelkFXGroup(kxDSP* owner, kxStreamInfo* stream);

    bool limiting() const { return limiting_; }  // within the last tenth of a second; any thread

    bool prepare(kxStreamInfo* stream) override;
    void setParameter(int index, float value) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;

private:
    void finish(float* left, float* right, int frames);

    Relaxed<bool> runs_[ChildCount];
    Glide volume_, width_;  // factors
    bool resting_ = true;   // the last block was silent
    float glideStep_ = 0, limiterRelease_ = 0;
    float limiterGain_ = 1;
    int holdFrames_ = 0, limiterHold_ = 0;  // frames until the gain may rise again: after a peak, and from now
    int lightHold_ = 0;                     // frames until the light goes out
    Relaxed<bool> limiting_ = false;
};

kxDSP* createZelkFXGroup(kxDSP* owner, kxStreamInfo* stream);
