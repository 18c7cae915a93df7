#include "engine/modules/midi/polyPhrase/phraseMacros.h"

#include <algorithm>

#include "engine/patterns/groove.h"
#include "engine/patterns/phraseLists.h"

namespace Zov::N4::polyPhrase {

void quantize(PolyPhrase& phrase, double grid) {
    for (Note& note : phrase.notes) {
        const double start = onGrid(note.start, grid);
        const bool leavesLoop = phrase.loop.contains(note.start) && start > phrase.loop.end - slack;
        note.length = static_cast<float>(onGrid(note.end(), grid) - start);
        note.start = leavesLoop ? phrase.loop.start : static_cast<float>(start);
    }
    phrase.tidy();
}

void changePitches(PolyPhrase& phrase, const std::function<int(int pitch)>& newPitch) {
    for (Note& note : phrase.notes)
        if (const int pitch = newPitch(note.pitch); pitch >= 0 && pitch <= highestKeyPitch) note.pitch = pitch;
}

void toTriad(PolyPhrase& phrase, int third) {
    if (phrase.notes.empty()) return;
    const int root = std::ranges::min(phrase.notes, {}, &Note::pitch).pitch;
    for (Note& note : phrase.notes) note.pitch = ontoKeys(note.pitch + shiftToTriad(note.pitch, root, third));
    phrase.tidy();
}

void copyToFourBars(PolyPhrase& phrase) {
    constexpr int periods[] = {1, 1, 2, 2, 4, 8};  // by the loop's whole units
    const int period = periods[std::min(static_cast<int>(phrase.loop.length() + 0.01), 5)];
    if (phrase.count() * (16 / period) > PolyPhrase::capacity) return;

    PolyPhrase filled{{0, longestPhrase}};
    for (int shift = 0; shift < 16; shift += period)
        for (Note note : phrase.notes) {
            if (!phrase.loop.contains(note.start)) continue;
            note.start += static_cast<float>(shift) - phrase.loop.start;
            filled.notes.push_back(note);
        }
    filled.tidy();
    phrase = std::move(filled);
}

}  // namespace Zov::N4::polyPhrase
