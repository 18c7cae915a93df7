// `MKt`: six partials of a drum skin with a falling pitch, two frequency modulators and drive.
#pragma once

#include "engine/modules/instruments/drums/drumBlocks.h"
#include "engine/modules/instruments/drums/drumParameters.h"

namespace Zov::N4 {

class Membrane {
public:
    void start(const DrumValues& values, const DrumStart& start);
    void render(Lanes* out, int frames);
    void simplify();  // stops calculating what has died away
    DrumAmplitude amplitude;
    float releaseFactor = 0;

private:
    struct Partials {
        FixedPhases phases;
        Lanes levels, decays;
        Lanes harmonicRatios, stretches;  // the ratio starts as their sum
    };
    struct Modulator {
        FixedPhase phase;
        float ratio, shape, depth, decay;
        bool tracksPitch;
    };

    void startPartials(const DrumValues& values, const DrumStart& start);
    float modulate(float cycles);

    // Partials 0 to 3 on the left; 4 and 5 on the left, then on the right; 0 to 3 on the right. A membrane without
    // width uses the first two groups, one without upper partials the first.
    std::array<Partials, 3> groups_{};
    int groupCount_ = 0;
    float stretch_ = 0, stretchKept_ = 0;
    float baseCycles_ = 0, excessCycles_ = 0, excessKept_ = 0;  // a frame

    Modulator first_{}, second_{};
    bool isModulated_ = false, isSeries_ = false;  // series: the second modulates the first
    Noise random_;
    float noise_ = 0, noiseShare_ = 0;

    float drive_ = 0, driveDecay_ = 0;
    bool isDriven_ = false;

    int frame_ = 0;  // until the attack is over
    float attackFrames_ = 0, gain_ = 0;
    Spike spike_;
    FadeIn fadeIn_;
};

}  // namespace Zov::N4
