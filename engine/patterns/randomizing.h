// What randomizing does alike in all sequencers. Notes are any list of records with a `pitch`.
#pragma once

#include <algorithm>
#include <array>

#include "engine/dsp/Noise.h"
#include "engine/patterns/phraseLists.h"

namespace Zov::N4 {

// How far what is invented may be from what was there, for a depth 0..1 that acts in three steps.
inline double remotenessOf(float depth) {
    return depth < 0.33f ? 0.1 : depth < 0.66f ? 0.5 : 1;
}

// A value 0..1 that goes that share, -1..1, of its way to 0 or to 1.
inline float nudged(float value, float share) {
    return value + share * (share >= 0 ? 1 - value : value);
}

template <typename Notes>
std::array<int, 12> countPitchClasses(const Notes& notes) {
    std::array<int, 12> counts{};
    for (const auto& note : notes) ++counts[pitchClass(note.pitch)];
    return counts;
}

template <typename Notes>
int commonestPitchClass(const Notes& notes) {
    const auto counts = countPitchClasses(notes);
    return static_cast<int>(std::ranges::max_element(counts) - counts.begin());
}

// Moves notes from the minor key of phraseTemplates.h to the mode, commonest note and octave of a model. Neither is
// empty.
template <typename Notes>
void fitToKey(Notes& fresh, const Notes& model, Noise& noise) {
    const auto lowestPitch = [](const Notes& notes) {
        return std::ranges::min(notes, {}, &Notes::value_type::pitch).pitch;
    };
    const int tonic = commonestPitchClass(model);
    bool major = noise.unit() > 0.7f;
    for (const auto& note : model) {
        const int degree = pitchClass(note.pitch - tonic);
        if (degree == 3 || degree == 8) major = false;
        if (degree == 4 || degree == 9) major = true;
    }
    for (auto& note : fresh)
        if (major && (pitchClass(note.pitch) == 3 || pitchClass(note.pitch) == 8)) ++note.pitch;

    // A line below 0 is answered as if it lay octaves higher.
    const int raised = (std::max(-lowestPitch(model), 0) + 11) / 12 * 12;
    const int octaves = (lowestPitch(model) + raised - lowestPitch(fresh)) / 12;
    const int shift = 12 * octaves + tonic - commonestPitchClass(fresh);
    for (auto& note : fresh) note.pitch += (note.pitch + shift < 0 ? shift + 12 : shift) - raised;
}

}  // namespace Zov::N4
