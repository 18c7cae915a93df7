// Reads a sample at any speed, forwards or backwards, and crossfades from one place in it to the next.
#pragma once

#include <array>
#include <cstdint>

#include "engine/content/Sample.h"

namespace Zov::N4 {

// Heads A1 and A2 sound until a crossfade to B1 and B2 is over; then these take their place, render() returns early and
// the owner says where the next pair starts. Audio thread.
class SampleReader {
public:
    enum HeadName { A1, A2, B1, B2 };
    struct Head {
        std::int64_t position = 0;  // frames, with 32 bits behind the point
        float gain = 0;
    };

    // The region's frames, counted from its first one. It is read up to its last frame; reaching that, a head jumps
    // back by the loop's length, or the reader ends when that is 0. The region must lie inside the sample.
    void setSource(const Sample& sample, int firstFrame, int frames, int loopLength);
    void setRegion(int frames, int loopLength);
    int frames() const { return end_; }
    int loopLength() const { return loopLength_; }

    void place(HeadName head, double frame);
    double frameOf(HeadName head) const { return static_cast<double>(heads[head].position) * 0x1p-32; }
    // The incoming pair's weight is constant + linear * p + square * p^2 + cube * p^3 for p = -0.5 .. 0.5; the outgoing
    // pair's is the same for -p.
    void setWindow(float constant, float linear, float square, float cube);
    void setEqualGainWindow() { setWindow(0.5f, 1.5f, 0, -2); }
    void setEqualPowerWindow() { setWindow(0.7071f, 1, -0.8284f, 0); }

    // Writes up to `frames` frames, to `right` only from stereo samples, and answers how many. It stops early after a
    // crossfade and at the end. `rate` is source frames for each output frame, 0..4096.
    int render(float* left, float* right, int frames, float rate);

    std::array<Head, 4> heads;
    bool backwardsA = false, backwardsB = false;
    float crossfadePhase = -0.5f;  // -0.5 .. 0.5
    float crossfadeIncrement = 0;  // for each source frame; 0: A1 plays alone
    bool ended = false;

private:
    template <typename Value>
    int choose(const Value* data, float* left, float* right, int frames, double rate);
    template <int headCount, bool isStereo, typename Value>
    int run(const Value* data, float* left, float* right, int frames, double rate);

    bool headsOutside() const;
    bool wrapHead(std::int64_t& position, bool backwards) const;
    void swapPairs(float phaseAdvance);
    std::int64_t lastPosition() const { return std::int64_t{end_ - 1} << 32; }

    const float* floatData_ = nullptr;
    const std::int16_t* shortData_ = nullptr;
    int channels_ = 1;
    int end_ = 0, loopLength_ = 0;
    float scale_ = 0.5f;  // each head's value is the sum of two
    float constant_ = 0, linear_ = 0, square_ = 0, cube_ = 0;
};

}  // namespace Zov::N4
