#include "synth/Displays.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "synth/fastmath.h"

namespace Zov::Spectral {
namespace {

using Levels = PartialBank::Array;

std::uint8_t heightOf(float level, float range, int height) {
    const float decibels = 20 * std::log10(level + 1e-9f);
    return static_cast<std::uint8_t>(std::clamp(1 + decibels / range, 0.0f, 1.0f) * static_cast<float>(height) + 0.5f);
}

// What a display's width stands for: equal steps are equal intervals, from a partial's number on.
struct Axis {
    float lowest, octaves;
    int width;
};

// The partials of a column. High columns hold several, low ones share the nearest.
struct ColumnPartials {
    int first, last;
};
ColumnPartials partialsOf(int column, const Axis& axis) {
    const auto nearest = [&axis](int c) {
        const float place = axis.octaves * static_cast<float>(c) / static_cast<float>(axis.width);
        return static_cast<int>(axis.lowest * std::exp2(place) + 0.5f) - 1;
    };
    const int first = nearest(column);
    return {std::max(first, 0), std::max(first, nearest(column + 1) - 1)};
}

float loudestOf(const Levels& levels, int count, ColumnPartials partials) {
    float loudest = 0;
    for (int i = partials.first; i <= partials.last && i < count; ++i) loudest = std::max(loudest, levels[i]);
    return loudest;
}

// A strip for each column, as long as the file is loud there.
void drawStrips(std::span<DisplayColumn> columns, int height, const WaveSpectrum* wave) {
    constexpr int margin = 16;  // rows that the display keeps for its markers
    std::fill(columns.begin(), columns.end(), DisplayColumn());
    if (!wave) return;
    const auto width = static_cast<int>(columns.size());
    for (int c = 0; c < width; ++c) {
        const int first = c * wave->frames / width, last = std::max(first + 1, (c + 1) * wave->frames / width);
        float power = 0;
        for (int frame = first; frame < last; ++frame) {
            float sum = 0;
            for (int i = 0; i < WaveSpectrum::harmonics; ++i)
                sum += exp2Of((static_cast<float>(wave->frame(frame, 0)[i]) - 255) * 2 * WaveSpectrum::decibelsPerStep /
                              6.0206f);
            power = std::max(power, sum);
        }
        const float level = std::sqrt(power) * wave->gain / 1.28f;
        const int length = std::max(1, static_cast<int>(std::sqrt(std::min(level, 1.0f)) * (height - margin)));
        columns[c] = {static_cast<std::uint8_t>(length), static_cast<std::uint8_t>(length)};
    }
}

}  // namespace

void Displays::draw(const SpectrumShot& shot, int waveSlot) {
    constexpr float slotRange = 60, mainRange = 80;  // dB
    constexpr Axis slotAxis = {1, 9, slotWidth};
    for (int c = 0; c < slotWidth; ++c) {
        const ColumnPartials partials = partialsOf(c, slotAxis);
        const auto height = [&](const Levels& levels) {
            return heightOf(loudestOf(levels, shot.count, partials), slotRange, slotHeight);
        };
        std::uint8_t before = height(shot.levels[0]);
        columns[0][c] = {height(shot.sound), before};
        for (int slot = 0; slot < slotCount; ++slot) {
            const std::uint8_t after = height(shot.levels[slot + 1]);
            if (slot != waveSlot) columns[slot + 1][c] = {after, std::min(after, before)};
            before = after;
        }
    }

    // A peak for each partial, from 20 Hz to 20 kHz.
    constexpr float columnsPerOctave = mainWidth / 10.0f, slope = 0.8f;  // of the peaks, from column to column
    std::array<float, mainWidth> levels{};
    for (int i = 0; i < shot.count; ++i) {
        const float frequency = shot.fundamental * static_cast<float>(i + 1);
        const auto c = static_cast<int>(columnsPerOctave * std::log2(std::max(frequency, 1.0f) / 20));
        if (c >= 0 && c < mainWidth) levels[c] = std::max(levels[c], shot.sound[i]);
    }
    for (int c = 1; c < mainWidth; ++c) levels[c] = std::max(levels[c], levels[c - 1] * slope);
    for (int c = mainWidth - 1; c > 0; --c) levels[c - 1] = std::max(levels[c - 1], levels[c] * slope);
    const float tone = 1 - shot.noise;
    for (int c = 0; c < mainWidth; ++c)
        main[c] = {heightOf(levels[c], mainRange, mainHeight), heightOf(levels[c] * tone, mainRange, mainHeight)};
}

void Displays::drawWave(int file, const WaveSpectrum* wave) {
    drawStrips(waves[file], waveHeight, wave);
}

void Displays::drawSlotWave(int slot, const WaveSpectrum* wave) {
    drawStrips(columns[slot + 1], slotHeight, wave);
}

void Displays::clearSpectra(int waveSlot) {
    for (int slot = 0; slot <= slotCount; ++slot)
        if (slot != waveSlot + 1 || waveSlot < 0) columns[slot].fill({});
    main.fill({});
}

}  // namespace Zov::Spectral
