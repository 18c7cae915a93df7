// Composes a phrase anew in its own key and manner, from templates of rhythms and melodies, and varies its notes'
// values.
#pragma once

#include "engine/dsp/Noise.h"
#include "engine/modules/midi/polyPhrase/PolyPhrase.h"

namespace Zov::N4::polyPhrase {

struct RandomizeSettings {
    float amount;  // 0..1
    bool phrase, level, cutoff, decay, pan;
};

// The loop stays. New notes lie within 0..79; when none would lie in the loop, the old ones stay.
void randomizePhrase(PolyPhrase& phrase, const RandomizeSettings& settings, Noise& noise);

}  // namespace Zov::N4::polyPhrase
