#include "synth/WaveSpectrum.h"

#include <algorithm>
#include <cmath>
#include <complex>

#include "engine/content/PitchAnalysis.h"
#include "engine/dsp/Fourier.h"
#include "framework/N4File.h"

namespace Zov::Spectral {
namespace {

constexpr double longestWave = 40;  // seconds
constexpr float rate = 44100;
constexpr int windowFrames = 4096, hop = 2048;

float medianPitch(const N4::Sample& sample) {
    const N4::PitchAnalysis analysis(sample);
    std::vector<float> periods;
    for (const auto& entry : analysis.entries())
        if (entry.confidence > 0) periods.push_back(entry.period);
    if (periods.empty()) return WaveSpectrum().fundamental;
    std::nth_element(periods.begin(), periods.begin() + periods.size() / 2, periods.end());
    return sample.rate / periods[periods.size() / 2];
}

// Each harmonic's level is that of the highest peak between its neighbours. Three bins hold nearly all of a peak,
// wherever between them it lies.
void measureHarmonics(const std::vector<std::complex<float>>& spectrum, float fundamental, float* levels) {
    const float spacing = fundamental * windowFrames / rate;  // in bins
    for (int i = 0; i < WaveSpectrum::harmonics; ++i) {
        const float centre = spacing * static_cast<float>(i + 1);
        const int first = std::max(1, static_cast<int>(centre - spacing / 2 + 1));
        const int last = std::min(windowFrames / 2 - 1, std::max(first, static_cast<int>(centre + spacing / 2)));
        float highest = 0;
        for (int bin = first; bin <= last; ++bin)
            highest = std::max(highest,
                               std::norm(spectrum[bin - 1]) + std::norm(spectrum[bin]) + std::norm(spectrum[bin + 1]));
        levels[i] = std::sqrt(highest);
    }
}

}  // namespace

void WaveSpectrum::measureGain() {
    float loudest = 0;
    for (std::size_t i = 0; i < levels.size(); i += harmonics) {
        float power = 0;
        for (int k = 0; k < harmonics; ++k)
            power += std::pow(10.0f, (static_cast<float>(levels[i + k]) - 255) * decibelsPerStep / 10);
        loudest = std::max(loudest, power);
    }
    constexpr float sawtoothPower = 1.64f;  // all 1 / n^2 added up
    gain = std::sqrt(sawtoothPower / loudest);
}

std::shared_ptr<const WaveSpectrum> analyseWave(const N4::Sample& sample) {
    auto wave = std::make_shared<WaveSpectrum>();
    wave->frames = (sample.frames + hop - 1) / hop;
    wave->channels = std::min(sample.channels, 2);
    wave->fundamental = medianPitch(sample);

    std::vector<float> window(windowFrames);
    for (int i = 0; i < windowFrames; ++i)
        window[i] = 0.5f - 0.5f * std::cos(6.2831853f * static_cast<float>(i) / windowFrames);

    std::vector<float> levels(std::size_t(wave->frames) * wave->channels * WaveSpectrum::harmonics);
    std::vector<std::complex<float>> spectrum(windowFrames);
    Fourier fourier(windowFrames);
    float* to = levels.data();
    for (int frame = 0; frame < wave->frames; ++frame) {
        for (int channel = 0; channel < wave->channels; ++channel, to += WaveSpectrum::harmonics) {
            const int start = frame * hop - windowFrames / 2;
            for (int i = 0; i < windowFrames; ++i) {
                const int at = start + i;
                const bool inside = at >= 0 && at < sample.frames;
                spectrum[i] = inside ? window[i] * sample.floats()[std::size_t(at) * sample.channels + channel] : 0.0f;
            }
            fourier.forward(spectrum);
            measureHarmonics(spectrum, wave->fundamental, to);
        }
    }

    const float loudest = *std::max_element(levels.begin(), levels.end());
    if (!(loudest > 1e-3f)) return nullptr;  // a sine at -120 dB
    wave->levels.resize(levels.size());
    for (std::size_t i = 0; i < levels.size(); ++i) {
        const float decibels = 20 * std::log10(levels[i] / loudest + 1e-9f);
        wave->levels[i] =
            static_cast<std::uint8_t>(std::clamp(255.5f + decibels / WaveSpectrum::decibelsPerStep, 0.0f, 255.0f));
    }
    wave->measureGain();
    return wave;
}

std::shared_ptr<const WaveSpectrum> loadWave(const std::string& path) {
    const std::unique_ptr<N4File> file(N4FileOpenHook(path.c_str(), false));
    if (!file) return nullptr;
    const std::unique_ptr<N4::Sample> sample = N4::readAudioFile(*file, path, longestWave);
    if (!sample) return nullptr;
    const std::unique_ptr<N4::Sample> converted = N4::resample(*sample, rate);
    return converted ? analyseWave(*converted) : nullptr;
}

}  // namespace Zov::Spectral
