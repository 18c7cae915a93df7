// Tail of the stereo reverb: four branches of six all-passes that feed each other.
#pragma once

#include <array>
#include <vector>

#include "engine/dsp/Lanes.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/space/reverb/SwitchFade.h"
#include "framework/realtime.h"

namespace Zov::N4 {

// Settings may come from any thread while the network runs. Density and room size are taken over at a silent point,
// the others at the next block.
class StereoReverbNetwork {
public:
    static constexpr int stageCount = 6;

    StereoReverbNetwork();
    void prepare(float sampleRate);  // clears; applySettings() has to follow
    void applySettings();            // at once, for a network that isn't running
    void clear();

    // All 0..1.
    void setDensity(float density);
    void setRoomSize(float size);
    void setDecay(float main, float low, float high);  // low and high: 0.5 as main, 0 not at all, 1 longest
    void setAmbience(float ambience);
    void setLowCrossover(float frequency);  // of half the sample rate
    void setHighCrossover(float frequency);

    int longestPath() const;  // frames, through all stages of a branch
    bool isPending() const { return fade_.isPending(); }
    void process(float* left, float* right, int frames);  // in place

private:
    struct Filter {  // first-order, for what each branch is fed back
        Lanes output{};
        Relaxed<float> feedback = 0.0f, gain = 0.0f;
    };
    // One all-pass of each branch. The lines have a common length, a power of two, and hold their newest frame first.
    struct Stage {
        std::vector<Lanes> line;
        std::array<int, 4> delays{};
        float coefficient = 0;
    };

    template <bool fading>
    void run(float* left, float* right, int frames);

    Relaxed<float> density_ = 1.0f, roomSize_ = 1.0f;
    Relaxed<float> mainWeight_ = 0.0f, lowWeight_ = 0.0f, highWeight_ = 0.0f;
    Relaxed<float> tapWeight_ = 0.0f, chainWeight_ = 0.0f;
    float sampleRate_ = 44100;
    std::array<Stage, stageCount> stages_;
    unsigned position_ = 0;
    Filter low_, high_;
    Lanes fedBack_{};  // what the filters heard last
    Lanes outputs_{};  // of the branches, one frame old
    SwitchFade fade_{0.00001f};
};

// Falls from 1 to 0 so that x and 1 - x blend two signals evenly.
inline float blendGain(float x) {
    return 1 - 1.35f * x * x + 0.35f * x * x * x;
}

}  // namespace Zov::N4
