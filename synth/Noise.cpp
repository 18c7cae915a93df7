#include "synth/Noise.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <map>
#include <mutex>

#include "engine/dsp/Fourier.h"
#include "synth/clones.h"
#include "synth/fastmath.h"

namespace Zov::Spectral {
namespace {

constexpr int runFrames = PartialBank::runFrames;
constexpr float lowestCentre = 31.5f;  // Hz

struct RunJob {
    const float *left, *right;
    float leftLevel, leftStep, rightLevel, rightStep;
    float* toLeft;
    float* toRight;
};

void addBand(const RunJob& job) {
    for (int i = 0; i < runFrames; ++i) {
        const float frame = static_cast<float>(i);
        job.toLeft[i] += job.left[i] * (job.leftLevel + job.leftStep * frame);
        job.toRight[i] += job.right[i] * (job.rightLevel + job.rightStep * frame);
    }
}
const auto addBandWork = hasAvx2() ? Avx2<addBand>::call : addBand;

struct PowerJob {
    const PartialBank::Array &ratios, &left, &right;
    int count;
    float fundamentalHz;
    NoiseVoice::Levels &leftPower, &rightPower;
};

// Adds each partial's power to its band. High bands hold long rows of neighbours, which are summed in registers.
void gatherPower(const PowerJob& job) {
    const float toBand = 3 * std::log2(job.fundamentalHz / lowestCentre) + 0.5f;
    int bands[Spectrum::size];
    for (int i = 0; i < job.count; ++i)
        bands[i] = std::clamp(static_cast<int>(3 * log2Of(job.ratios[i]) + toBand), 0, NoiseBands::count - 1);
    for (int i = 0; i < job.count;) {
        const int band = bands[i];
        float left = 0, right = 0;
        for (; i < job.count && bands[i] == band; ++i) {
            left += job.left[i] * job.left[i];
            right += job.right[i] * job.right[i];
        }
        job.leftPower[band] += left;
        job.rightPower[band] += right;
    }
}
const auto gatherPowerWork = hasAvx2() ? Avx2<gatherPower>::call : gatherPower;

}  // namespace

NoiseBands::NoiseBands(float sampleRate) : loops_(std::size_t{count} * frames) {
    using Complex = std::complex<float>;
    std::vector<Complex> spectrum(frames);
    Fourier fourier(frames);
    for (int band = 0; band < count; band += 2) {
        // One transform makes two loops: its real and its imaginary part.
        std::fill(spectrum.begin(), spectrum.end(), 0);
        for (int part = 0; part < 2; ++part) {
            const double centre = lowestCentre * std::exp2((band + part) / 3.0) * frames / sampleRate;  // in bins
            const int first = static_cast<int>(centre * std::exp2(-1.0 / 6)) + 1;
            const int last = std::min(static_cast<int>(centre * std::exp2(1.0 / 6)), frames / 2 - 1);
            // Each bin is a sine of its own; all of them have the power of one.
            const float amplitude = 0.5f / std::sqrt(static_cast<float>(std::max(last - first + 1, 1)));
            for (int bin = first; bin <= last; ++bin) {
                const Complex value = std::polar(amplitude, 6.2831853f * hash01(static_cast<std::uint32_t>(bin)));
                const Complex turn = part ? Complex(0, 1) : 1;
                spectrum[bin] += turn * value;
                spectrum[frames - bin] += turn * std::conj(value);
            }
        }
        fourier.back(spectrum);
        float* loop = &loops_[std::size_t(band) * frames];
        for (int i = 0; i < frames; ++i) {
            loop[i] = spectrum[i].real();
            loop[i + frames] = spectrum[i].imag();
        }
    }
}

std::shared_ptr<const NoiseBands> NoiseBands::forRate(float sampleRate) {
    static std::mutex mutex;
    static std::map<float, std::weak_ptr<const NoiseBands>> known;
    const std::lock_guard lock(mutex);
    std::weak_ptr<const NoiseBands>& entry = known[sampleRate];
    std::shared_ptr<const NoiseBands> bands = entry.lock();
    if (!bands) entry = bands = std::shared_ptr<const NoiseBands>(new NoiseBands(sampleRate));
    return bands;
}

void NoiseVoice::start(std::uint32_t seed) {
    *this = NoiseVoice();
    position_ = static_cast<int>(seed % NoiseBands::frames) / runFrames * runFrames;
}

void NoiseVoice::takeOver(const NoiseSettings& settings, const PartialBank::Array& ratios, float fundamentalHz,
                          int count, PartialBank::Array& left, PartialBank::Array& right, int runs) {
    Levels leftPower{}, rightPower{};
    if (settings.depth > 0) gatherPowerWork({ratios, left, right, count, fundamentalHz, leftPower, rightPower});

    const float sines = std::sqrt(1 - settings.depth * settings.depth);
    if (sines < 1)
        for (int i = 0; i < count; ++i) {
            left[i] *= sines;
            right[i] *= sines;
        }

    float loudest = 0;
    for (int b = 0; b < NoiseBands::count; ++b) loudest = std::max({loudest, leftPower[b], rightPower[b]});
    const float gate = settings.threshold > 0 ? loudest * exp2Of(-10 * (1 - settings.threshold)) : 0;
    const float cut = 27 * settings.lowCut;  // the band below which levels fall
    const float perRun = 1.0f / static_cast<float>(runs * runFrames);
    beat_ = settings.beat;
    sounding_ = false;
    for (int b = 0; b < NoiseBands::count; ++b) {
        const float band = static_cast<float>(b);
        // Highs fall by up to 18 dB an octave from 250 Hz on, lows by 12 dB below the cut.
        const float fall = settings.damping * std::max(band - 9, 0.0f) + 2.0f / 3 * std::max(cut - band, 0.0f);
        const float level = settings.depth * settings.level * exp2Of(-fall);
        const auto gated = [gate](float power) { return gate > 0 ? clamp01((power / gate - 0.7f) / 0.6f) : 1.0f; };
        left_[b] = leftTarget_[b];
        right_[b] = rightTarget_[b];
        leftTarget_[b] = std::sqrt(leftPower[b]) * level * gated(leftPower[b]);
        rightTarget_[b] = std::sqrt(rightPower[b]) * level * gated(rightPower[b]);
        leftStep_[b] = (leftTarget_[b] - left_[b]) * perRun;
        rightStep_[b] = (rightTarget_[b] - right_[b]) * perRun;
        sounding_ |= left_[b] + right_[b] + leftTarget_[b] + rightTarget_[b] > 1e-6f;
    }
}

void NoiseVoice::render(const NoiseBands& bands, float phase, float turnsPerFrame, float* left, float* right) {
    alignas(32) float sums[2][runFrames] = {};
    constexpr int apart = 20480;  // frames between the sides
    for (int b = 0; b < NoiseBands::count; ++b) {
        if (left_[b] + right_[b] + leftStep_[b] + rightStep_[b] == 0) continue;
        const float* loop = bands.loop(b);
        addBandWork({loop + position_, loop + (position_ + apart) % NoiseBands::frames, left_[b], leftStep_[b],
                     right_[b], rightStep_[b], sums[0], sums[1]});
        left_[b] += leftStep_[b] * runFrames;
        right_[b] += rightStep_[b] * runFrames;
    }
    position_ = (position_ + runFrames) % NoiseBands::frames;
    for (int i = 0; i < runFrames; ++i) {
        const float swing = 1 - beat_ * 0.5f * (1 + sineOf(phase + turnsPerFrame * static_cast<float>(i)));
        left[i] += sums[0][i] * swing;
        right[i] += sums[1][i] * swing;
    }
}

}  // namespace Zov::Spectral
