// Four taps of a line, as lanes, each behind a resonant filter of its own.
#pragma once

#include <array>
#include <utility>

#include "engine/core/N4Effect.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/StateVariable.h"

namespace Zov::N4 {

// A delay that is left for another by a glide between the two reads.
struct BlendedDelay {
    void startBlock(float controlStep) {
        if (blend.current == 1 && target != current) {
            previous = std::exchange(current, target);
            blend.current = 0;
        }
        blend.start(1, controlStep);
    }
    void settle() {
        previous = current = target;
        blend.current = 1;
    }

    int target = 0, current = 0, previous = 0;  // frames
    Glide blend;
};

struct FilterTap {
    enum Filter { Off, LowPass, BandPass, HighPass };

    // Set at any time. The gain carries the polarity.
    Glide gain, pan;
    BlendedDelay delay;
    int wantedFilter = Off;
    float cutoff = 0, damping = 1;  // coefficients

    int filter = Off;  // it changes in silence
    bool isResting = false;
};

class FilterTaps {
public:
    static constexpr int count = 4;

    void clear();
    void settle();
    void fadeIn() { jumps_ = false; }  // after clear() and settle()

    // When the block has been written into the line.
    void addTo(const Block& block, const DelayRing& line, float cutoffFactor, float controlStep);

    std::array<FilterTap, count> taps;

private:
    struct Run;
    void start(int lane, Run& run, float cutoffFactor, float controlStep);
    template <bool blending>
    void render(const Block& block, const DelayRing& line, Run& run);

    StateVariable<Lanes> filters_;
    Lanes lastInput_{};
    bool jumps_ = false;  // the gains take their targets at the next block
};

}  // namespace Zov::N4
