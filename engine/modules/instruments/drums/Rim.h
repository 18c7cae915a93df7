// `MRm`: three decaying partials, the lowest of which may come late, driven into a clipper and filtered.
#pragma once

#include "engine/modules/instruments/drums/DrumLadderFilter.h"
#include "engine/modules/instruments/drums/drumBlocks.h"
#include "engine/modules/instruments/drums/drumParameters.h"

namespace Zov::N4 {

class Rim {
public:
    void start(const DrumValues& values, const DrumStart& start);
    void render(Lanes* out, int frames);
    DrumAmplitude amplitude;
    float envelope = 0;  // on top of it: falls in a straight line once all partials sound

private:
    float nextOfBeginning(float wobble);

    // The first three lanes are the partials.
    FixedPhases phases_{};
    Lanes cycles_{}, levels_{}, decays_{};
    int frame_ = 0;  // until all of them sound
    float attackFrames_ = 0, flamFrames_ = 0;

    NoiseReader noise_;
    float noiseHertz_ = 0, noiseDepth_ = 0;
    float drive_ = 0, previous_ = 0;
    DrumLadderFilter lowPass_, highPass_;
    float slope_ = 0;
    FadeIn fadeIn_;
};

}  // namespace Zov::N4
