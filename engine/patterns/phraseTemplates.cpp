#include "engine/patterns/phraseTemplates.h"

#include <algorithm>
#include <cstdlib>

namespace Zov::N4::phraseTemplates {
namespace {

// clang-format off
const Rhythm rhythms[] = {
    {{0, 0.25}, {0.25, 0.25}, {0.5, 0.25}, {0.75, 0.25}, {1, 0.25}, {1.25, 0.25}, {1.5, 0.25}, {1.75, 0.25},
     {2, 0.25}, {2.25, 0.25}, {2.5, 0.25}, {2.75, 0.25}, {3, 0.25}, {3.25, 0.25}, {3.5, 0.25}, {3.75, 0.25}},
    {{0, 0.5}, {0.5, 0.5}, {1, 0.5}, {1.5, 0.5}, {2, 0.5}, {2.5, 0.5}, {3, 0.5}, {3.5, 0.5}},
    {{0, 0.25}, {0.5, 0.5}, {1, 0.25}, {1.5, 0.5}, {2, 0.25}, {2.5, 0.5}, {3, 0.25}, {3.5, 0.5}},
    {{0, 0.5}, {0.5, 0.5}, {1, 0.25}, {1.5, 0.25}, {1.75, 0.25}, {2, 0.25}, {2.5, 0.5}, {3, 0.25},
     {3.5, 0.25}, {3.75, 0.25}},
    {{0.5, 0.5}, {1.5, 0.5}, {2.5, 0.5}, {3.5, 0.5}},
    {{0.5, 1}, {1.5, 1}, {2.5, 1}, {3.5, 1}},
    {{0.5, 0.25}, {0.75, 0.25}, {1.5, 0.25}, {1.75, 0.25}, {2.5, 0.25}, {2.75, 0.25}, {3.5, 0.25}, {3.75, 0.25}},
    {{0, 0.25}, {0.25, 0.25}, {0.5, 0.1}, {1.5, 1}, {2.5, 1}, {3.5, 1}},
    {{0, 1}, {2.5, 0.5}},
    {{0, 2}, {2.5, 1}},
    {{0, 1}, {1.75, 0.25}, {2.5, 0.5}},
    {{0, 0.5}, {1.75, 0.25}, {2.25, 0.25}, {2.75, 0.25}, {3.25, 0.25}, {3.5, 0.25}, {3.75, 0.25}},
    {{0, 0.5}, {1.25, 0.5}, {1.75, 0.25}, {2.25, 0.25}, {2.75, 0.25}, {3.25, 0.25}, {3.75, 0.25}},
    {{0, 0.25}, {0.75, 0.25}, {1.5, 0.25}, {2.25, 0.25}, {3, 0.25}, {3.75, 0.25}, {3.75, 0.25}},
    {{0, 0.5}, {0.75, 0.5}, {1.5, 0.5}, {2.25, 0.5}, {3, 0.5}, {3.75, 0.5}, {3.75, 0.5}},
    {{0, 0.5}, {0.75, 0.25}, {1.5, 0.5}, {2.25, 0.25}, {3, 0.5}, {3.75, 0.25}, {3.75, 0.5}},
    {{0, 0.5}, {0.75, 0.5}, {1.5, 0.5}, {2, 0.5}, {2.75, 0.5}, {3.5, 0.5}},
    {{0.75, 0.5}, {1.5, 0.5}, {2.75, 0.5}, {3.5, 0.5}},
    {{0.75, 0.5}, {1.5, 0.75}, {2.75, 0.5}, {3.5, 0.75}},
    {{0, 0.5}, {1, 0.5}, {1.5, 0.5}, {2, 0.5}, {2.5, 0.5}, {3, 0.5}},
    {{0, 0.5}, {1, 0.5}, {1.5, 0.5}, {2.5, 0.5}, {3, 0.5}},
    {{0, 1}, {1, 0.5}, {1.5, 0.5}, {2.25, 0.75}, {3, 0.5}},
};

constexpr Melody melodies[] = {
    { 0, 12,  0, 12,  0, 12,  0, 12,  0, 12,  0, 12,  0, 12,  0, 12},
    { 0,  7,  0,  7,  0,  7,  0,  5,  0,  7,  0,  7,  0,  7,  0,  5},
    { 0,  3,  0,  7,  0,  3,  0,  7,  0,  3,  0,  7,  0,  3,  0,  7},
    { 0,  7,  0,  7,  0, 12,  0, 12,  0,  7,  0,  7,  0, 12,  0, 12},
    { 0,  3,  0,  2,  0,  3,  0,  2,  0,  3,  0,  2,  0,  3,  0,  2},
    { 0,  3,  0,  3,  0,  3,  0, -2,  0,  3,  0,  3,  0,  3,  0, -2},
    { 0,  0,  3,  3,  7,  7,  5,  5,  0,  0,  3,  3,  7,  7,  5,  5},
    { 0,  0,  3,  3,  0,  0,  7,  7,  0,  0,  3,  3,  0,  0,  7,  7},
    { 0,  0,  3,  3,  0,  0,  7,  7,  0,  0,  3,  3,  5,  5,  7,  7},
    { 0,  0,  0,  0,  5,  7,  5,  7,  0,  0,  0,  0,  5,  7,  5,  7},
    { 0,  0,  0,  0,  0,  0,  0,  0,  2,  2,  3,  3,  5,  5,  7,  7},
    { 0,  0,  0,  0,  0,  0,  0,  0,  2,  2,  3,  2,  5,  3,  7,  5},
    { 0,  0,  0,  0,  0,  0,  0,  0,  2,  2,  3,  3,  7,  7, -2, -2},
    { 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  7,  7, 12, 12, 10, 10},
    { 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  1,  1},
    { 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  3,  3},
    { 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  1,  2,  3,  4},
    { 0,  0, 12, 12,  0,  0, 12, 12,  0,  0, 12, 12,  0,  0, 12, 12},
    { 0,  0, 12, 14,  0,  0, 12, 14,  0,  0, 12, 14,  0,  0, 12, 14},
    { 0,  0, 10, 12,  0,  0, 12, 14,  0,  0, 10, 12,  0,  0, 12, 14},
    { 0,  0, 10, 12,  0,  0, 10, 12,  0,  0, 10, 12,  0,  0, 10, 12},
    { 0,  0,  7, 12,  0,  0,  7, 12,  0,  0,  7, 12,  0,  0,  7, 12},
    { 0,  0,  7, 14,  0,  0,  7, 14,  0,  0,  7, 14,  0,  0,  7, 14},
    { 0,  0,  5, 12,  0,  0,  7, 14,  0,  0,  5, 12,  0,  0,  7, 14},
    { 0,  0,  5, 12,  0,  0,  5, 12,  0,  0,  5, 12,  0,  0,  5, 12},
    {-2,  0,  3, -2,  0,  3, -2,  0,  3, -2,  0,  3, -2,  0,  3,  0},
    { 0,  3,  7,  0,  3,  7,  0,  3,  7,  0,  3,  7,  0,  3,  7, -2},
    { 0,  0, 12,  0,  0, 12,  0,  0, 12,  0,  0, 12,  0,  0, 12, 12},
    {-2, -2,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0},
    {-2, -2,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  3,  3},
    {-5, -5,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0},
    {-5, -5,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  3,  3},
};
// clang-format on

// What makes two rhythms or two melodies alike.
using Features = std::array<double, 2>;

Features rhythmFeatures(double notesPerUnit, double meanLength) {
    return {notesPerUnit / 4, meanLength / 2};
}

Features melodyFeatures(std::span<const int> pitches, std::size_t ranged) {
    int low = 127, high = 0, way = 0;
    for (const int pitch : pitches.first(ranged)) {
        low = std::min(low, pitch);
        high = std::max(high, pitch);
    }
    for (std::size_t i = 1; i < pitches.size(); ++i) way += std::abs(pitches[i] - pitches[i - 1]);
    return {(high - low) / 15.0, pitches.size() < 2 ? 1 : way / static_cast<double>(pitches.size() - 1) / 12};
}

template <typename Template, std::size_t count, typename FeaturesOf>
const Template& pick(const Template (&templates)[count], FeaturesOf featuresOf, const Features& wanted,
                     double remoteness) {
    std::array<std::pair<double, const Template*>, count> order;
    for (std::size_t i = 0; i < count; ++i) {
        const Features own = featuresOf(templates[i]);
        const double first = own[0] - wanted[0], second = own[1] - wanted[1];
        order[i] = {first * first + second * second, &templates[i]};
    }
    // Many are equally far; exchanging gives them their order.
    const std::size_t rank = std::min(static_cast<std::size_t>(remoteness * count), count - 1);
    for (std::size_t place = 0; place <= rank; ++place)
        for (std::size_t other = place + 1; other < count; ++other)
            if (order[other].first < order[place].first) std::swap(order[place], order[other]);
    return *order[rank].second;
}

}  // namespace

const Rhythm& pickRhythm(double notesPerUnit, double meanLength, double remoteness) {
    const auto featuresOf = [](const Rhythm& rhythm) {
        const auto count = static_cast<double>(rhythm.size());
        double lengths = 0;
        for (const Beat& beat : rhythm) lengths += beat.length;
        return rhythmFeatures(count / 4, lengths / count);
    };
    return pick(rhythms, featuresOf, rhythmFeatures(notesPerUnit, meanLength), remoteness);
}

const Melody& pickMelody(std::span<const int> pitches, int rangedSixteenths, double remoteness) {
    const auto featuresOf = [=](const Melody& melody) { return melodyFeatures(melody, rangedSixteenths); };
    return pick(melodies, featuresOf, melodyFeatures(pitches, pitches.size()), remoteness);
}

}  // namespace Zov::N4::phraseTemplates
