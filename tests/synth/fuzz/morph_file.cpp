// Any bytes as a morph file, then edits and a journey.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "synth/Morph.h"

using namespace Zov::Spectral;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    MorphBlock block;
    std::memcpy(static_cast<void*>(&block), data, std::min(size, sizeof block));
    block.repair();
    if (size <= sizeof block) return 0;
    MorphTravel travel;
    const auto inside = [](float x) {
        if (!(x >= -0.0001f && x <= 1.0001f)) std::abort();
    };
    for (const std::uint8_t* at = data + sizeof block; at + 9 <= data + size; at += 9) {
        float x, y;
        std::memcpy(&x, at + 1, 4);
        std::memcpy(&y, at + 5, 4);
        const int index = at[0] >> 4;
        switch (at[0] % 8) {
            case 0: block.insertPoint(index, {x, y}); break;
            case 1: block.movePoint(index, {x, y}); break;
            case 2: block.removePoint(index); break;
            case 3: block.setSpeed(index, x); break;
            case 4:
                if (std::isfinite(x) && std::isfinite(y))
                    if (const auto values = block.blend({std::fabs(std::sin(x)), std::fabs(std::sin(y))}))
                        for (const float v : *values)
                            if (!(v >= -1e-6f && v <= 1.000001f)) std::abort();
                break;
            case 5:
                if (block.segmentCount() && x >= 0 && x <= 1) {
                    inside(block.pointOnPath(x).x);
                    inside(block.pointAbove(x).y);
                }
                break;
            default:
                if (block.segmentCount() && std::isfinite(x) && x >= 0) inside(travel.advance(x, index % 5, block));
        }
    }
    return 0;
}
