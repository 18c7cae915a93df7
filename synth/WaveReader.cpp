#include "synth/WaveReader.h"

#include <algorithm>
#include <cmath>

#include "synth/fastmath.h"

namespace Zov::Spectral {

void WaveReader::travel(int slot, float seconds, float start, float end) {
    const auto length = static_cast<float>(file(slot)->frames);
    const float first = std::min(start, end) * length;
    const float region = std::max(std::abs(end - start) * length, 1.0f);
    const float regionSeconds = region / WaveSpectrum::framesPerSecond;
    float& place = travelled[slot];
    place += seconds;
    place -= std::floor(place / regionSeconds) * regionSeconds;
    frame[slot] = std::min(first + place * WaveSpectrum::framesPerSecond, length - 1);
}

void WaveReader::read(int slot, int channel, float stretch, int count, float* levels) const {
    const WaveSpectrum& wave = *file(slot);
    const int from = std::clamp(static_cast<int>(frame[slot]), 0, wave.frames - 1);
    const float share = std::clamp(frame[slot] - static_cast<float>(from), 0.0f, 1.0f);
    const std::uint8_t* now = wave.frame(from, channel % wave.channels);
    const std::uint8_t* next = wave.frame(std::min(from + 1, wave.frames - 1), channel % wave.channels);

    constexpr float octavesPerStep = WaveSpectrum::decibelsPerStep / 6.0206f;
    float harmonics[WaveSpectrum::harmonics + 2];
    for (int i = 0; i < WaveSpectrum::harmonics; ++i) {
        const auto a = static_cast<float>(now[i]), b = static_cast<float>(next[i]);
        const float steps = a + share * (b - a);
        harmonics[i + 1] = steps > 0 ? wave.gain * exp2Of((steps - 255) * octavesPerStep) : 0;
    }
    harmonics[0] = harmonics[1];
    harmonics[WaveSpectrum::harmonics + 1] = 0;

    for (int i = 0; i < count; ++i) {
        const float place = std::min(static_cast<float>(i + 1) * stretch, static_cast<float>(WaveSpectrum::harmonics));
        const int whole = static_cast<int>(place);
        levels[i] = harmonics[whole] + (place - static_cast<float>(whole)) * (harmonics[whole + 1] - harmonics[whole]);
    }
    const auto last = static_cast<int>(static_cast<float>(WaveSpectrum::harmonics) / stretch);
    for (int i = std::min(last, count); i < count; ++i) levels[i] = 0;
}

}  // namespace Zov::Spectral
