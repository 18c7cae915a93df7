// An audio file as a sequence of spectra, which the wave shapers impose on a voice's partials.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace Zov::N4 {
class Sample;
}

namespace Zov::Spectral {

struct WaveSpectrum {
    static constexpr int harmonics = 256;
    static constexpr float framesPerSecond = 44100.0f / 2048;
    static constexpr float decibelsPerStep = 96.0f / 255;

    int frames = 0, channels = 1;  // at least 1 frame, 1 or 2 channels
    float fundamental = 261.6f;    // Hz
    // Frame after frame, channel after channel, one byte for each harmonic: 255 is the loudest of the file, each step
    // down is 0.376 dB less, 0 is silence.
    std::vector<std::uint8_t> levels;
    float gain = 1;  // makes the loudest frame as loud as a sawtooth; found by measureGain()

    void measureGain();
    const std::uint8_t* frame(int frame, int channel) const {
        return &levels[(std::size_t(frame) * channels + channel) * harmonics];
    }
};

// Not for the audio thread. Null when there is nothing to hear.
std::shared_ptr<const WaveSpectrum> analyseWave(const N4::Sample& sample);
// At most 40 seconds and two channels of the file. Null also when it can't be read.
std::shared_ptr<const WaveSpectrum> loadWave(const std::string& path);

}  // namespace Zov::Spectral
