#include "engine/content/Chromagram.h"

#include <algorithm>

namespace Zov::N4 {

int Chromagram::pickStrongest(bool* minor) const {
    // The strongest pitch class may be the root, the third or the fifth of a major or a minor triad.
    struct Triad {
        int notes[3];  // above the strongest
        int root;      // how far it lies below the strongest
        bool minor;
    };
    static constexpr Triad triads[] = {
        {{0, 4, 7}, 0, false}, {{0, 3, 8}, 4, false}, {{0, 5, 9}, 7, false},
        {{0, 3, 7}, 0, true},  {{0, 4, 9}, 3, true},  {{0, 5, 8}, 7, true},
    };
    const auto strongest = static_cast<int>(std::ranges::max_element(bins) - bins.begin());
    const auto weight = [&](const Triad& triad) {
        float sum = 0;
        for (const int note : triad.notes) sum += bins[(strongest + note) % 12];
        return sum;
    };
    const Triad& best = *std::ranges::max_element(triads, {}, weight);
    const int root = (strongest - best.root + 12) % 12;
    if (!minor) return (root + 3) % 12;
    *minor = best.minor;
    return root;
}

}  // namespace Zov::N4
