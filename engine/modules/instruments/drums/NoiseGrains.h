// `MGn`: noise of a chosen density, chopped into grains, filtered and limited.
#pragma once

#include "engine/modules/instruments/drums/DrumLadderFilter.h"
#include "engine/modules/instruments/drums/drumBlocks.h"
#include "engine/modules/instruments/drums/drumParameters.h"

namespace Zov::N4 {

// The grains' levels: a counted burst that ends in a longer one, or a stream that slows down to its rate.
class GrainEnvelope {
public:
    void start(const DrumValues& values, const DrumStart& start);
    float next();
    bool hasReachedLast() const { return hasReachedLast_; }  // of a burst of several

private:
    void beginGrain();
    void setDecay();

    float level_ = 0, smoothed_ = 0, decay_ = 0, smoothing_ = 0;
    float decaySetting_ = 0, decayStep_ = 0, inverseRate_ = 0;
    float clock_ = 0, baseRate_ = 0, rate_ = 0;  // grains a frame
    float variation_ = 0, rateExcess_ = 0, rateExcessKept_ = 0;
    bool isCounted_ = false, hasReachedLast_ = false;
    int grainsToCome_ = 0;
    std::uint16_t random_ = 0;
};

class NoiseGrains {
public:
    void start(const DrumValues& values, const DrumStart& start);
    void render(Lanes* out, int frames);
    DrumAmplitude amplitude;
    float releaseFactor = 0;

private:
    void startFilters(const DrumValues& values, const DrumStart& start);
    Lanes readNoise();
    void sweepFilters();

    const DrumWaves::Wave* waves_ = nullptr;  // of one set
    WaveCursor cursor_;
    float step_ = 0, density_ = 0, densityExcess_ = 0, densityDecay_ = 0;
    Lanes ownShare_{}, otherShare_{};  // of the two channels in each
    GrainEnvelope grains_;

    std::array<DrumLadderFilter, 3> filters_;
    std::array<float, 3> cutoffs_{};  // without the sweep
    int filterCount_ = 0, sweptCount_ = 0, framesToSweep_ = 0;
    float sweep_ = 0, sweepTarget_ = 0, sweepShare_ = 0, sweepDepth_ = 0;
    bool sweepWaits_ = false;  // for the last grain

    float limiterGain_ = 0, gain_ = 0;
    Spike spike_;
    FadeIn fadeIn_;
};

}  // namespace Zov::N4
