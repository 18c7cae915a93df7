// Reads a voice's history at a pitch and a delay that both wander. A pitch that is off lets the delay run away, so the
// tap keeps fading over to places whole periods of the voice further on or back.
#pragma once

#include "engine/dsp/Noise.h"
#include "engine/modules/voice/pitch/CrossingPeriod.h"
#include "engine/modules/voice/pitch/MovingRead.h"

namespace Zov::N4 {

class WanderingTap {
public:
    static constexpr int interval = MovingRead::longestRun;  // frames between two calls of steer()

    // What all taps share.
    struct Settings {
        void setSampleRate(float rate);

        float upRange = 0, downRange = 0;  // the largest change of speed, above and below 0
        float steadiness = 0;              // 0..1: the pitch moves less at a time, and further in the long run
        float timing = 0;                  // the largest delay, in frames
        float sampleRate = 0, fadeLength = 0;
    };

    void restart(bool sharp, const Settings& settings);  // a tap is either sharp or flat
    // Decides how the tap moves in the next interval.
    void steer(const Settings& settings, const CrossingPeriod& crossings, Noise& noise);
    // Answers the history's newest frames, of which `passed` came before in this interval. Each sample is the sum of
    // two reads half a step apart, so twice as loud. `out` is written in fours.
    void render(const SoundRing& history, int passed, int frames, float* out) const;

private:
    void wander(const Settings& settings, Noise& noise);
    void considerJump(float period, float sinceCrossing, const Settings& settings);
    void jumpToPast(float period, const Settings& settings);
    void startFade(double place, double length);

    bool sharp_ = true;
    float deviation_ = 0, wantedDeviation_ = 0;  // the speed is 1 more
    float wantedDelay_ = 0;
    int sinceDeviation_ = 0, sinceDelay_ = 0;  // frames since each was drawn

    // At the start of the interval.
    double delay_ = 0, nextDelay_ = 0;  // a float would lose a small deviation at a long delay
    float fade_ = 0, fadeStep_ = 0;     // towards nextDelay_; the step is 0 between fades
};

}  // namespace Zov::N4
