#include "engine/patterns/phraseLists.h"

#include <cstdlib>

namespace Zov::N4 {

std::optional<ScaleMessage> scaleOfStep(int step) {
    if (step <= 0) return {};
    return ScaleMessage{(step - 1) % 2, (step - 1) / 2};
}

std::optional<int> stepOfScale(const ScaleMessage& scale) {
    if (scale.type < 0 || scale.type > 1 || scale.root < 0 || scale.root > 11) return {};
    return 2 * scale.root + 1 + scale.type;
}

int pitchInScale(int pitch, int transposition, int scaleStep) {
    const int moved = pitch + transposition;
    const auto scale = scaleOfStep(scaleStep);
    if (!scale) return moved;
    // The way that it goes depends on how the note is written: on the white key that it is named after.
    const auto sharesLetterWith = [pitch](int neighbour) {
        constexpr int letters[] = {0, 1, 1, 2, 2, 3, 4, 4, 5, 5, 6, 6};
        return letters[pitchClass(pitch)] == letters[pitchClass(pitch + neighbour)];
    };
    const bool minor = scale->type == 1;
    const int degree = pitchClass(moved - scale->root);
    if (degree == 1 || degree == 6 || (!minor && (degree == 3 || degree == 8 || degree == 10)))
        return sharesLetterWith(1) ? moved + 1 : moved - 1;
    if (minor && (degree == 4 || degree == 9 || degree == 11)) return sharesLetterWith(-1) ? moved - 1 : moved + 1;
    return moved;
}

int shiftToTriad(int pitch, int root, int third) {
    int best = 12;
    for (const int tone : {0, third, 7}) {
        int shift = tone - pitchClass(pitch - root);
        if (std::abs(shift) > 6) shift += shift < 0 ? 12 : -12;
        if (std::abs(shift) < std::abs(best)) best = shift;
    }
    return best;
}

}  // namespace Zov::N4
