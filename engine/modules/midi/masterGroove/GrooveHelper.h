// Groove templates as hosts hand them over: windows in time, each with the place at which its notes are played.
#pragma once

#include <optional>

#include "engine/patterns/Image.h"
#include "engine/patterns/groove.h"

namespace Zov::N4 {

// Times are quarter notes.
struct GrooveHelper {
    struct Window {
        float start, position, end;
        float velocity;  // 1 is 127
    };

    // Of either byte order. False, with nothing changed, when it is shorter than it says.
    bool update(ImageView record);
    // Nothing without windows or without a length. A template of eighths gets its sixteenths in between.
    std::optional<GrooveTable> offsets() const;

    float length = 0;
    std::vector<Window> windows;
};

}  // namespace Zov::N4
