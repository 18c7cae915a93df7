// `MSm`: one of the cymbal waves, plain, as a square wave or through a lopsided curve, and filtered. It ignores the
// key.
#pragma once

#include "engine/modules/instruments/drums/DrumLadderFilter.h"
#include "engine/modules/instruments/drums/drumBlocks.h"
#include "engine/modules/instruments/drums/drumParameters.h"

namespace Zov::N4 {

class Cymbal {
public:
    void start(const DrumValues& values, const DrumStart& start);
    void render(Lanes* out, int frames);
    DrumAmplitude amplitude;
    float releaseFactor = 0;
    float holdDecay = 0;  // while it holds or fades in

private:
    enum Path : int { Normal, Clip, Swing };

    Lanes read();
    Lanes clip(Lanes in, float level);
    Lanes swing(Lanes in, float level);

    const DrumWaves::Wave* wave_ = nullptr;
    WaveCursor cursor_;
    float step_ = 0;
    Lanes ownShare_{}, otherShare_{};  // of the two channels in each

    int path_ = Normal;
    DrumLadderFilter highPasses_[2], clipFilter_;
    bool hasHighPass_ = false;
    Lanes previous_{};
    float swingOffset_ = 0;
    DrumBiquad swingFilters_[3];

    float linearDecay_ = 0, gain_ = 0;
    Spike spike_;
    FadeIn fadeIn_;
};

}  // namespace Zov::N4
