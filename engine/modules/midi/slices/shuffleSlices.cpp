#include "engine/modules/midi/slices/shuffleSlices.h"

#include <algorithm>

namespace Zov::N4::slices {
namespace {

using Slices = std::vector<PlacedSlice>;

// clang-format off
constexpr bool reordering[] = {0, 0, 0, 1, 0, 1, 0, 1, 0, 1};
constexpr bool repeating[]  = {0, 1, 1, 0, 0, 0, 1, 1, 0, 1};
constexpr bool replacing[]  = {1, 1, 1, 0, 1, 1, 1, 0, 1, 1};
// clang-format on

constexpr int mostTries = 1000;

void sortByTime(Slices& slices) {
    std::ranges::stable_sort(slices, {}, &PlacedSlice::position);
}

// Most slices take the number of their place: the rhythm is new, their order isn't.
void straighten(Slices& slices, Noise& noise) {
    for (std::size_t i = 0; i < slices.size(); ++i)
        if (noise.unit() > 0.2f) slices[i].slice = static_cast<int>(i);
}

// The shortest time that a slice has, the last one until its bar ends.
float tightestGap(const Slices& slices) {
    float gap = std::fmod(16 - slices.back().position, 4.0f);
    for (std::size_t i = 1; i < slices.size(); ++i) gap = std::min(gap, slices[i].position - slices[i - 1].position);
    return gap;
}

// One in each half of a bar.
struct Windows {
    explicit Windows(Noise& noise)
        : width(2 * noise.unit()), first((2 - width) * noise.unit()), second((2 - width) * noise.unit() + 2) {}
    float distance() const { return std::floor(2 * (second - first)) / 2; }  // whole eighths

    float width, first, second;
};

void exchange(Slices& slices, const Windows& windows, int bars) {
    const float distance = windows.distance();
    for (PlacedSlice& slice : slices) {
        const float bar = std::floor(slice.position / 4), place = slice.position - 4 * bar;
        const auto isIn = [&](float window) { return place >= window && place <= window + windows.width; };
        if (bar >= static_cast<float>(bars)) break;
        if (isIn(windows.first) && place + distance < 4)
            slice.position += distance;
        else if (isIn(windows.second))
            slice.position -= distance;
    }
    sortByTime(slices);
}

void reorder(Slices& slices, float loopEnd, float extraRounds, Noise& noise) {
    const int bars = static_cast<int>(loopEnd / 4 + 0.025f);
    if (bars < 1) return;
    const float leastGap = 0.7f * tightestGap(slices), firstStart = slices.front().position;
    for (int attempt = 0; attempt < mostTries; ++attempt) {
        std::vector<Windows> rounds;
        for (int count = 1 + static_cast<int>(extraRounds * noise.unit()); count > 0; --count)
            rounds.emplace_back(noise);
        if (rounds.back().distance() < 0.6f) continue;
        Slices tried = slices;
        for (const Windows& windows : rounds) {
            exchange(tried, windows, bars);
            straighten(tried, noise);
        }
        if (tightestGap(tried) < leastGap || (firstStart > 1 && std::abs(tried.front().position - firstStart) > 1))
            continue;
        slices = tried;
        return;
    }
}

void repeat(Slices& slices, const ShuffleAmounts& amounts, Noise& noise) {
    for (std::size_t i = 1; i < slices.size(); ++i) {
        const float draw = noise.unit();
        if (draw <= amounts.repeatAbove) continue;
        slices[i].slice = slices[i - 1].slice;
        if (draw > amounts.repeatTwiceAbove && i + 1 < slices.size()) slices[i + 1].slice = slices[i].slice;
    }
}

void replace(Slices& slices, float threshold, Noise& noise) {
    for (PlacedSlice& replaced : slices) {
        const float draw = noise.unit();
        if (draw <= threshold) continue;
        replaced.slice = static_cast<int>((static_cast<float>(slices.size()) - 0.1f) * noise.unit());
        // Mostly in every bar alike; near a bar's end more often just once, as a fill.
        if (draw <= (std::fmod(replaced.position, 4.0f) > 3.3f ? 0.92f : 0.85f)) continue;
        for (PlacedSlice& other : slices)
            if (sharesPlaceInBar(replaced.position, other.position)) other.slice = replaced.slice;
    }
}

}  // namespace

bool Recipe::reorders() const {
    return reordering[number];
}

bool Recipe::repeats() const {
    return repeating[number];
}

bool Recipe::replaces() const {
    return replacing[number];
}

void shuffleSlices(Slices& slices, float loopEnd, Recipe recipe, const ShuffleAmounts& amounts, Noise& noise) {
    if (slices.empty()) return;
    sortByTime(slices);
    if (recipe.reorders()) reorder(slices, loopEnd, amounts.extraRounds, noise);
    if (recipe.repeats() && !recipe.reorders()) straighten(slices, noise);
    if (recipe.repeats()) repeat(slices, amounts, noise);
    if (recipe.replaces()) replace(slices, amounts.replaceAbove, noise);
}

}  // namespace Zov::N4::slices
