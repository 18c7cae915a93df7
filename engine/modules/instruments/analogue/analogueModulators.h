// The envelopes and LFOs of AnaloguePoly. They move once a tick.
#pragma once

#include "engine/modules/instruments/analogue/AnalogueSettings.h"

namespace Zov::N4::Analogue {

// Env 1 and Env 2: a capacitor that is charged towards 1.5 until it holds 1.
class Envelope {
public:
    void tick(const Settings::Envelope& settings);
    void release() { stage_ = Release; }
    float level() const { return level_; }

private:
    enum Stage { Attack, Decay, Release } stage_ = Attack;
    float level_ = 1e-6f;
};

// Env 3: from its start level to 0, then away ever faster along one slope while the key is down and another after it.
class SlopeEnvelope {
public:
    SlopeEnvelope() = default;
    explicit SlopeEnvelope(const Settings& settings);
    float tick(const Settings& settings);
    void release();

private:
    enum Stage { Start, Held, Released } stage_ = Start;
    float value_ = 0, time_ = 0, valueAtRelease_ = 0;
};

// A fixed row of levels 0..1 that look random, and the way from one to the next.
struct Drift {
    static int ticksAt(float rate, float sampleRate);  // from one level to the next
    void tick(int ticks);

    int countdown = 0;
    float previous = 0, target = 0, place = 0;  // in the row
};

// Runs in the module all the time, so that the LFO of a new voice is in step with the others.
class SharedLfo {
public:
    void advance(int frames, const Settings::Lfo& own, const Settings& settings, const kxStreamInfo& stream);
    void locate(const Settings::Lfo& own, const Settings& settings, const kxStreamInfo& stream);  // by the song

private:
    friend class Lfo;
    double phase_ = 0;  // 0..1
    Drift drift_;
    int framesToTick_ = 1;
};

class Lfo {
public:
    Lfo() = default;
    // A fade-out takes up to `longestFade` seconds.
    Lfo(const Settings::Lfo& own, const SharedLfo& shared, const kxStreamInfo& stream, float longestFade);
    void locate(const Settings::Lfo& own, const kxStreamInfo& stream);  // by the song, if it is synced

    float tick(float rate, const Settings& settings);  // -1..1, without the fade
    float fade() const { return fade_; }

private:
    bool synced_ = false, drifts_ = false;  // as when the note began
    float phase_ = 0;                       // -1..1
    Drift drift_;
    float fade_ = 1, fadeStep_ = 0;
};

}  // namespace Zov::N4::Analogue
