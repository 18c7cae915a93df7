// Wave-based shapers: partials take their levels from analysed audio files.
#include "synth/WaveReader.h"
#include "synth/shapers/groups.h"
#include "synth/shapers/spectrumTools.h"

namespace Zov::Spectral {
namespace {

float signedSquare(float x) {
    const float d = 2 * x - 1;
    return d * std::abs(d);
}

// Partials share the level of their band; the lowest bands hold a single one.
void levelBands(float* levels, int count, int setting) {
    constexpr int bandCounts[] = {16, 32, 64, 128};
    if (setting > 3) return;
    const float growth = exp2Of(9.0f / static_cast<float>(bandCounts[setting]));
    float edge = 1;
    for (int first = 0; first < count;) {
        while (edge < static_cast<float>(first + 1)) edge *= growth;
        edge *= growth;
        const int last = std::clamp(static_cast<int>(edge), first + 1, count);
        float power = 0;
        for (int i = first; i < last; ++i) power += levels[i] * levels[i];
        const float mean = std::sqrt(power / static_cast<float>(last - first));
        std::fill(levels + first, levels + last, mean);
        first = last;
    }
}

void wave(const ShaperMoment& t, Spectrum& s) {
    WaveReader& waves = *t.waves;
    const WaveSpectrum* file = waves.file(0);
    if (!file) return;
    waves.travel(0, 4 * signedSquare(t.adjust[0]) * t.tick, t.adjust[1], 1);

    PartialBank::Array levels, other;
    waves.read(0, 0, 1, s.count, levels.data());
    if (file->channels > 1) {
        waves.read(0, 1, 1, s.count, other.data());
        for (int i = 0; i < s.count; ++i) levels[i] = (levels[i] + other[i]) / 2;
    }
    levelBands(levels.data(), s.count, waves.settings.bands);
    levels[0] += t.adjust[3] * std::max(1 - levels[0], 0.0f);

    // A smooth emulation keeps some of what came before: it follows the file more slowly.
    const float seconds = t.adjust[2] * t.adjust[2];
    const float follow = t.seconds > 0 ? 1 - exp2Of(-1.442695f * t.tick / (seconds + 0.0002f)) : 1;
    for (int i = 0; i < s.count; ++i) {
        t.memory[i] += follow * (levels[i] - t.memory[i]);
        s.level[i] += t.main * (t.loudness * t.memory[i] - s.level[i]);
    }
}

void doubleWave(const ShaperMoment& t, Spectrum& s) {
    WaveReader& waves = *t.waves;
    const WaveSettings& set = waves.settings;
    Spectrum sides[2];  // left and right
    for (Spectrum& side : sides) {
        side.count = s.count;
        std::fill_n(side.level.begin(), s.count, 0.0f);
    }
    const bool both = waves.file(1) && waves.file(2);
    if (!waves.file(1) && !waves.file(2)) return;

    PartialBank::Array levels;
    for (int f = 0; f < 2; ++f) {
        const WaveSpectrum* file = waves.file(f + 1);
        if (!file) continue;
        const WaveSettings::File& own = set.files[f];
        const float hurry = exp2Of(std::clamp(2 * signedSquare(own.acceleration) * t.seconds, -6.0f, 6.0f));
        waves.travel(f + 1, 4 * signedSquare(own.speed) * hurry * t.tick, own.start, own.end);
        const float shift = exp2Of(-2 * (2 * own.shift - 1));
        const float spacing = set.formants ? t.fundamental / file->fundamental : 1;
        // The lower the note, the more of its partials stand under the same spectrum and add up.
        const float even = powerOf(spacing, 0.63f);
        const float share = !both || set.sides ? 1 : f ? set.morph : 1 - set.morph;
        for (int channel = 0, known = -1; channel < 2; ++channel) {
            if (both && set.sides && channel != f) continue;
            if (known != channel % file->channels) {
                known = channel % file->channels;
                waves.read(f + 1, known, shift * spacing, s.count, levels.data());
            }
            const float gain = 4 * own.level * own.level * share * even;
            for (int i = 0; i < s.count; ++i) sides[channel].level[i] += gain * levels[i];
        }
    }

    const float reach = 15 * set.smooth * set.smooth;
    if (reach > 0.01f)
        for (Spectrum& side : sides) {
            neighbourMeans(side, reach, levels.data());
            std::copy_n(levels.begin(), s.count, side.level.begin());
        }
    if (set.manualFundamental)
        for (Spectrum& side : sides) side.level[0] = set.fundamental * set.fundamental;

    for (int i = 0; i < s.count; ++i) {
        const float left = sides[0].level[i], right = sides[1].level[i], middle = (left + right) / 2;
        const float width = set.depth * set.width / (middle + 1e-9f);
        s.left[i] *= 1 + width * (left - middle);
        s.right[i] *= 1 + width * (right - middle);
        s.level[i] += set.depth * (t.loudness * middle - s.level[i]);
    }
}

const kxParameterTypeSquared smoothTime{0, 1, "%.2f", "s"};

const Shaper kinds[] = {
    {"Wave",
     Shaper::WaveBased,
     {{"Depth", &percentControl, 1, "From the incoming sound to that of the wave file"},
      {"Speed", &bipolarControl, 0.75f, "Travels through the file, forwards or backwards; 50 % is its own speed"},
      {"Start", &percentControl, 0, "Where in the file the travel begins"},
      {"Smooth", &smoothTime, 0.1f, "Follows the file more slowly"},
      {"Fund", &percentControl, 0, "Raises the fundamental from the file's level to a sawtooth's"}},
     shape<wave>,
     Spectrum::size},
    {"Double Wave", Shaper::WaveBased, {}, shape<doubleWave>},
};

}  // namespace

std::span<const Shaper> waveShapers() {
    return kinds;
}

}  // namespace Zov::Spectral
