// What a spring makes of a signal on its first way through: a short chirp, since its highs arrive later than its lows.
#pragma once

#include <array>
#include <vector>

#include "engine/dsp/TunedFilterPair.h"

namespace Zov::N4 {

// Nothing above 5.5 kHz gets through, so the convolution runs at 14.7 or 16 kHz, between two low-passes.
class Spring {
public:
    void prepare(float sampleRate);  // forgets the past

    float process(float x) {
        const float low = antiAlias_.process(x);
        if (--countdown_ == 0) convolve(low);
        return reconstruction_.process(held_);
    }

    static std::vector<float> response(bool for48kHz);  // 16.6 ms: 244 taps at 14.7 kHz, or 266 at 16 kHz

private:
    static constexpr int tapCount = 272;  // whole groups of sixteen

    void convolve(float x);

    TunedFilterPair antiAlias_, reconstruction_;
    int decimation_ = 3, countdown_ = 1, position_ = 0;
    float held_ = 0;
    std::array<float, tapCount> taps_{};
    std::array<float, 2 * tapCount> history_{};  // newest first, twice in a row, so that each run is straight
};

}  // namespace Zov::N4
