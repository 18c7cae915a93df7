// One variation of the loop player: slices in order of time, without values of their own.
#pragma once

#include <boost/container/static_vector.hpp>
#include <optional>

#include "engine/patterns/Image.h"

namespace Zov::N4::slices {

struct RexEvent {
    float position = 0;  // units
    int slice = 0;       // that it plays
    int ownSlice = 0;    // that it was made for
    bool muted = false;
};

struct RexPattern {
    static constexpr int capacity = 92;
    static constexpr int firstKey = 24;  // of single slices; an image names slices by their keys

    float loopEnd = 4;
    boost::container::static_vector<RexEvent, capacity> events;

    // From the positions of a loop's slices and of its end. Nothing when there are none or too many.
    static std::optional<RexPattern> ofLoop(std::span<const float> positions);
    // Nothing for an image whose count, length, loop or positions can't be.
    static std::optional<RexPattern> read(ImageView image);
    Image image() const;

    int count() const { return static_cast<int>(events.size()); }
    int countBefore(double end) const;  // of the events that a loop with this end plays
};

}  // namespace Zov::N4::slices
