// The envelopes of sample players and synthesizers: a module keeps one block of settings for each, its voices run them.
#pragma once

#include <array>

#include "framework/realtime.h"

namespace Zov::N4 {

// The scale of all stage times: 0..1 gives 0..100 s, with one second in the middle. Beyond its ends it stays there.
float envelopeSeconds(float x);

// Settings may change on any thread while voices run.
class EnvelopeParams {
public:
    enum Stage : int { Attack, Hold, Decay, Sustain, Release, QuickRelease, StageCount };
    enum Setting : int {
        InitLevel,
        AttackTime,
        AttackVel,
        AttackCurve,
        AttackLevel,
        HoldTime,
        HoldVel,
        HoldCurve,
        HoldLevel,
        DecayTime,
        DecayVel,
        DecayCurve,
        SustainLevel,
        SustainVel,
        ReleaseTime,
        ReleaseVel,
        ReleaseCurve,
        ReleaseKey,
        EnvKeytrack,
        VelSens,
        VelCurve,
        Sync,
        Overlap = 24
    };

    EnvelopeParams();
    void setStage(float x, int setting);                      // normalised
    void setControlRate(float rate) { controlRate_ = rate; }  // ticks per second
    void setSyncScale(float scale) { syncScale_ = scale; }
    float stageTicks(float x) const;  // length of a stage, on the scale 0..100 s

private:
    friend class EnvelopeState;
    struct Record {
        Relaxed<float> time = 0.0f, velocity = 0.0f, curve = 0.0f, level = 0.0f;
    };

    Relaxed<int> version_ = 0;
    Relaxed<float> controlRate_ = 44100.0f, syncScale_ = 1.0f;
    Relaxed<bool> sync_ = false;
    std::array<Record, StageCount> stages_;
    Relaxed<float> initLevel_ = 0.0f, sustain_ = 0.0f, sustainVel_ = 0.0f, envKeytrack_ = 0.0f, releaseKey_ = 0.0f;
    Relaxed<float> velSens_, velSensFactor_;
    Relaxed<int> velCurve_ = 2;
};

// Audio thread.
class EnvelopeState {
public:
    static constexpr int done = 6;  // the stage after all others

    // Velocity 0..1; key is the note's distance from the middle of the keyboard. Answers the first output.
    float start(const EnvelopeParams& params, float velocity, float key);
    void enterStage(int stage);
    void update();  // follows changed settings without a jump
    float tick() {  // once for each control tick
        progress_ = progress_ * factor_ + step_;
        if (progress_ < 0) enterStage(stage_ + 1);
        return output();
    }
    float output() const { return target_ + span_ * progress_; }
    int stage() const { return stage_; }

    // A key going up: to the release, at once when killed. One-shot envelopes only heed the latter.
    void release(bool killed = false);

    // Added to the stages' normalised times; the owner sets them before start() or before a stage begins.
    std::array<float, EnvelopeParams::StageCount> stageOffset{};
    bool oneShot = false;  // passes from decay to release by itself; cleared by start()

private:
    float stageLength(int stage) const;
    float stageTarget(int stage) const;
    void setCurve(int stage, float length);
    void glideTo(float target);

    const EnvelopeParams* params_ = nullptr;
    int version_ = 0;
    int stage_ = done;
    float progress_ = 1, factor_ = 1, step_ = 0;  // progress runs from 1 to 0 through each stage
    float target_ = 0, span_ = 0;                 // the output is target + span * progress
    float velocityGain_ = 1, velocityOffset_ = 0, timeFactor_ = 1, key_ = 0;
};

}  // namespace Zov::N4
