// Makes a variant of a sliced loop: windows of each bar change places, slices are repeated or replaced.
#pragma once

#include <cmath>
#include <vector>

#include "engine/dsp/Noise.h"

namespace Zov::N4::slices {

struct PlacedSlice {
    float position;  // units
    int slice;
    int origin;  // the caller's: by it, it finds what else belongs to the event
};

struct ShuffleAmounts {
    float extraRounds;  // of exchanging windows: up to so many beyond the first, rounded down
    // Each happens to a slice when a draw in 0..1 lies above.
    float repeatAbove, repeatTwiceAbove, replaceAbove;
};

// Successive shuffles take ten recipes in turn, so that they differ in character.
struct Recipe {
    int number = 0;

    Recipe next() const { return {(number + 1) % 10}; }
    bool startsAfresh() const { return number % 3 != 0; }  // from the original, not from the last result
    bool reorders() const;                                 // these need the original too
    bool repeats() const;
    bool replaces() const;
};

// Leaves them in order of time, and as many as they were.
void shuffleSlices(std::vector<PlacedSlice>& slices, float loopEnd, Recipe recipe, const ShuffleAmounts& amounts,
                   Noise& noise);

// The same for a pattern's own events, which have a `position` and a `slice`.
template <typename Events>
void shuffleEvents(Events& events, float loopEnd, Recipe recipe, const ShuffleAmounts& amounts, Noise& noise) {
    const Events before = events;
    std::vector<PlacedSlice> slices;
    for (const auto& event : before) slices.push_back({event.position, event.slice, static_cast<int>(slices.size())});
    shuffleSlices(slices, loopEnd, recipe, amounts, noise);
    for (std::size_t i = 0; i < slices.size(); ++i) {
        events[i] = before[slices[i].origin];
        events[i].position = slices[i].position;
        events[i].slice = slices[i].slice;
    }
}

// Whether `other` lies within 0.05 of where `position` does in its bar of four units.
inline bool sharesPlaceInBar(float position, float other) {
    const float from = std::fmod(position - 0.05f, 4.0f), place = std::fmod(other, 4.0f);
    return place > from && place < from + 0.1f;
}

}  // namespace Zov::N4::slices
