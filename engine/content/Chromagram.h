// How strong each of the twelve pitch classes is, and the triad that they form.
#pragma once

#include <array>
#include <cstdint>

namespace Zov::N4 {

struct Chromagram {
    std::int32_t count = 12;
    std::array<float, 12> bins{};

    // The root of the triad that fits best, counted like the bins, and whether it is minor.
    // Without the flag the root is counted three semitones higher: from A when bin 0 is C.
    int pickStrongest(bool* minor = nullptr) const;
};

}  // namespace Zov::N4
