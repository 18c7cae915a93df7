// Tail of a room reverb: branches of six all-passes that feed each other.
#pragma once

#include <array>

#include "engine/dsp/DelayRing.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/space/reverb/SwitchFade.h"

namespace Zov::N4 {

struct TankSettings {  // all 0..1
    float density = 1, roomSize = 1;
    float main = 0.5f, low = 0.5f, high = 0.5f;  // decay; low and high: 0.5 as main, 0 not at all, 1 longest
    float ambience = 0.5f;
    float lowCrossover = 0.01f, highCrossover = 0.9f;  // of half the sample rate
};

// For two channels four branches, as lanes. Five channels have a branch each: the fifth, in plain floats beside the
// lanes, is fed but feeds nobody. A running tank takes density and room size at a silent point, the rest at once.
template <int channelCount>
class ReverbTank {
public:
    static constexpr int stageCount = 6;

    void prepare(float sampleRate);  // clears; set() and applySettings() have to follow
    void clear();
    void set(const TankSettings& settings);
    void applySettings();  // at once, for a tank that isn't running

    int longestPath() const;  // frames, through all stages of a branch
    bool isPending() const { return fade_.isPending(); }
    void process(float* const* channels, int frames);  // in place

private:
    static constexpr bool hasFifth = channelCount == 5;

    // One all-pass of each branch.
    struct Stage {
        DelayRingOf<Lanes> four;
        DelayRing fifth;
        std::array<int, hasFifth ? 5 : 4> delays{};
        float coefficient = 0;
    };
    // How a branch weighs the bands of what the others feed back.
    struct Decay {
        BilinearOnePole lowPass{}, highPass{};
        float low = 0, main = 0, high = 0;
    };
    template <typename Value>
    struct Branches {
        Value weigh(Value fedBack, const Decay& decay);
        void flush();
        Value last{}, low{}, high{};  // of the band filters
        Value output{};               // one frame old
    };

    template <bool fading>
    void run(float* const* channels, int frames);

    float sampleRate_ = 44100, density_ = 1, roomSize_ = 1;
    Decay decay_;
    float tapWeight_ = 0, chainWeight_ = 0;  // of the third and the last stage in the output
    std::array<Stage, stageCount> stages_;
    Branches<Lanes> four_;
    Branches<float> fifth_;
    SwitchFade fade_{0.00001f};
};

using StereoReverbNetwork = ReverbTank<2>;
using SurroundReverbTank = ReverbTank<5>;

// Falls from 1 to 0 so that x and 1 - x blend two signals evenly: close to a quarter of a cosine.
inline float blendGain(float x) {
    return 1 - 1.35f * x * x + 0.35f * x * x * x;
}

}  // namespace Zov::N4
