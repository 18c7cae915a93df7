// Left and right calculated at once, written like one float.
#pragma once

#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/dsp/DelayRing.h"

namespace Zov::N4 {

using StereoFrame = float __attribute__((vector_size(8)));

inline StereoFrame bothSides(float x) {
    return StereoFrame{x, x};
}
inline StereoFrame swapped(StereoFrame x) {
    return StereoFrame{x[1], x[0]};
}
inline StereoFrame limited(StereoFrame x, float limit) {  // to -limit..limit; what isn't a number too
    x = x < limit ? x : bothSides(limit);
    return x > -limit ? x : bothSides(-limit);
}

inline StereoFrame frameAt(const Block& block, int i) {
    return StereoFrame{block.left[i], block.right[i]};
}
inline void setFrame(const Block& block, int i, StereoFrame x) {
    block.left[i] = x[0];
    block.right[i] = x[1];
}

// A recording of seconds, where a float would no longer know the place between two frames. Delays are 0..2e9.
class StereoRing : public DelayRingOf<StereoFrame> {
public:
    StereoFrame at(double delay) const {
        const int whole = static_cast<int>(delay);
        const StereoFrame newer = (*this)[whole];
        return newer + ((*this)[whole + 1] - newer) * static_cast<float>(delay - whole);
    }
    StereoFrame twoTaps(double delay, float width) const {  // twice the signal
        const int whole = static_cast<int>(delay);
        return readRingInterpolated(*this, static_cast<float>(delay - whole), width, whole);
    }
};

}  // namespace Zov::N4
