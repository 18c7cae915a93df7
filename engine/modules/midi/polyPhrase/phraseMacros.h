// Edits of a whole phrase.
#pragma once

#include <functional>

#include "engine/modules/midi/polyPhrase/PolyPhrase.h"

namespace Zov::N4::polyPhrase {

// Starts and ends. A note of the loop that would land on its end goes to its start.
void quantize(PolyPhrase& phrase, double grid);

// A note whose new pitch lies outside 0..79 keeps the old one.
void changePitches(PolyPhrase& phrase, const std::function<int(int pitch)>& newPitch);

// Each note to the nearest tone of the triad on the lowest one; its third is 3 or 4.
void toTriad(PolyPhrase& phrase, int third);

// The notes of the loop, repeated every 1, 2, 4 or 8 units from 0 to 16. Nothing happens when they might not fit.
void copyToFourBars(PolyPhrase& phrase);

}  // namespace Zov::N4::polyPhrase
