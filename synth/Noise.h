// Noise in 28 bands of a third octave, coloured by a voice's partials.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "synth/PartialBank.h"
#include "synth/Spectrum.h"

namespace Zov::Spectral {

// Seamless loops, shared by all instances at one sample rate. Each is as loud as a sine of amplitude 1.
class NoiseBands {
public:
    static constexpr int count = 28;  // centres from 31.5 Hz to 16 kHz
    static constexpr int frames = 65536;

    static std::shared_ptr<const NoiseBands> forRate(float sampleRate);  // takes a while the first time

    const float* loop(int band) const { return &loops_[std::size_t(band) * frames]; }

private:
    explicit NoiseBands(float sampleRate);
    std::vector<float> loops_;
};

struct NoiseSettings {
    float depth = 0;  // from sines to noise
    float level = 1, damping = 0, lowCut = 0, threshold = 0;
    float beat = 0;  // modulation by the fundamental
};

// One voice's noise.
class NoiseVoice {
public:
    using Levels = std::array<float, NoiseBands::count>;

    void start(std::uint32_t seed);
    // Takes what the bands are to reach within the coming runs from the partials' levels, and lowers these as far as
    // noise replaces them.
    void takeOver(const NoiseSettings& settings, const PartialBank::Array& ratios, float fundamentalHz, int count,
                  PartialBank::Array& left, PartialBank::Array& right, int runs);
    bool sounding() const { return sounding_; }
    // Adds one run. The phase is the fundamental's, in turns.
    void render(const NoiseBands& bands, float phase, float turnsPerFrame, float* left, float* right);

private:
    Levels left_{}, right_{}, leftStep_{}, rightStep_{}, leftTarget_{}, rightTarget_{};
    float beat_ = 0;
    int position_ = 0;
    bool sounding_ = false;
};

}  // namespace Zov::Spectral
