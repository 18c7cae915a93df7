// The voices' envelopes, advanced once per control tick.
#pragma once

namespace Zov::Spectral {

struct AhdsrSettings {
    float attack = 0.001f, hold = 0.001f, decay = 0.3f, release = 0.1f;  // seconds
    float sustain = 0.7f;
};

// Straight attack, hold, curved decay and release; 0..1. A retrigger goes on from the level that it finds.
class AhdsrEnvelope {
public:
    void start(float attackFactor);  // 1 keeps the attack time, less shortens it
    void reset() { level_ = 0; }
    void release() { stage_ = Release; }
    float advance(const AhdsrSettings& settings, float seconds);
    float level() const { return level_; }
    bool silent() const { return stage_ == Release && level_ == 0; }

private:
    enum { Attack, Hold, Decay, Release } stage_ = Release;
    float level_ = 0, attackFactor_ = 1, held_ = 0;
};

struct SlopeSettings {
    float startLevel = 0;          // -1..1
    float attack = 0;              // seconds from there to the middle
    float slope1 = 0, slope2 = 0;  // -1..1: direction and steepness while held and after; 0 stands still
};

// From a start level to the middle, then up or down ever faster while the key is held, and again after it; -1..1.
class SlopeEnvelope {
public:
    void start(const SlopeSettings& settings);
    void release();
    float advance(const SlopeSettings& settings, float seconds);
    float level() const { return level_; }

private:
    enum { Start, Held, Released } stage_ = Released;
    float level_ = 0, time_ = 0, base_ = 0;
};

}  // namespace Zov::Spectral
