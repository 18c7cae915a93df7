// Invents a phrase in the manner of a given one, from templates of rhythms and melodies, and varies its lanes.
#pragma once

#include "engine/dsp/Noise.h"
#include "engine/modules/midi/pianoRoll/MonoPianoRollPhrase.h"

namespace Zov::N4::pianoRoll {

struct RandomizeSettings {
    float depth;  // 0..1
    bool phrase, level, filter, decay, pan, glide;
};

// The loop stays, and there are no more notes than before; a phrase with notes keeps some.
void randomizePhrase(Phrase& phrase, const RandomizeSettings& settings, double grid, Noise& noise);

}  // namespace Zov::N4::pianoRoll
