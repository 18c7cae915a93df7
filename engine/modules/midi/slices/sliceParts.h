// What the slice sequencer and the loop player have in common.
#pragma once

#include <string>

#include "framework/MidiEvent.h"
#include "framework/keyedData.h"

namespace Zov::N4::slices {

inline constexpr int firstSliceNote = 48;  // of a slice player; the keys right below are its commands
inline constexpr double quantizeGrids[] = {0.125, 1.0 / 6, 0.25, 1.0 / 3};
inline constexpr int triggerKeyCode = fourCharCode("trig");  // get: int32, the first key that starts the part

// As it was recorded: in the centre, unfiltered, to its end.
inline MidiEvent sliceHit(int slice, int velocity) {
    MidiEvent hit = midiMessage(MidiEvent::Hit, firstSliceNote + slice, velocity);
    hit.gain = hit.cutoff = hit.decay = 1;
    hit.pan = 0.5f;
    return hit;
}

template <int count>
class VariationNames {
public:
    VariationNames() {
        for (int i = 0; i < count; ++i) names_[i] = "Variation " + std::to_string(i + 1);
    }
    bool set(int variation, std::string name) {  // false, with nothing changed, when it is too long
        if (name.size() > 127) return false;
        names_[variation] = std::move(name);
        return true;
    }
    const void* get(int variation, int& length) const { return answerText(names_[variation].c_str(), length); }

private:
    std::string names_[count];
};

}  // namespace Zov::N4::slices
