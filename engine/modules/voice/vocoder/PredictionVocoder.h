// A vocoder by linear prediction: each frame of the modulator becomes an all-pole filter, through which the same frame
// of the carrier is played. Two streams of frames overlap by half; the output is one frame late.
#pragma once

#include <array>

#include "engine/dsp/BandBuffer.h"

namespace Zov::N4 {

class PredictionVocoder {
public:
    PredictionVocoder();
    void clear();

    float gain = 0;
    float modulatorFactor = 1;  // 0.5..2: the modulator is stretched by it, which lowers its formants

    float process(float modulator, float carrier);

private:
    static constexpr int frameLength = 720, order = 48;
    using Frame = std::array<float, frameLength>;

    struct Stream {
        Frame modulator, carrier;  // ahead of the position the carrier holds the last frame's output
        int position;
    };

    float exchange(Stream& stream, float modulator, float carrier);
    void synthesise(Stream& stream);
    int stretch(const Frame& modulator);

    Frame window_;
    Stream streams_[2];
    std::array<float, 2 * frameLength + order + 16> analysed_;  // a frame, stretched, and zeros behind it
    BandBuffer<> lattice_;
};

}  // namespace Zov::N4
