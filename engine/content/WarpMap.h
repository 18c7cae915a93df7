// A curve over a sample's frames: straight lines between points.
#pragma once

#include "engine/content/content.h"

namespace Zov::N4 {

// The points as a whole, never changed once others see them. The audio thread retires what it has done with.
struct WarpMap : content::RetireNode {
    struct Entry {
        std::int32_t frame;  // of entry 0 the number of entries instead; it stands at frame 0
        float value;
    };
    std::vector<Entry> entries;  // 1..1000, also the form in which curves are saved

    explicit WarpMap(float value = 0.5f) : entries{{1, value}} {}

    // From saved bytes of either byte order; no bytes give the default value everywhere. Null when they are damaged.
    static std::unique_ptr<WarpMap> parse(const void* data, std::size_t length, float defaultValue);
};

// Reads a curve at positions that mostly grow.
class WarpMapCursor {
public:
    float map(const WarpMap& curve, double frame);

private:
    int index_ = 0;
};

}  // namespace Zov::N4
