// The line of a stereo echo, with a tap for each side.
#pragma once

#include <atomic>

#include "engine/dsp/WorkBuffer.h"
#include "engine/modules/space/lines/Crossfade.h"

namespace Zov::N4 {

// How far behind the writing position the taps read, in cells. Two cells are a frame: an even offset finds what was
// written on the left, an odd one what was written on the right.
struct EchoOffsets {
    static int ofLeft(float frames) { return 2 * static_cast<int>(frames); }
    static int ofRight(float frames) { return 2 * static_cast<int>(frames) - 1; }

    // The longer side has `frames`. Ratio 0 halves the left one, 1 the right one; around 0.5 both are equal.
    static EchoOffsets atRatio(float frames, float ratio) {
        const float share = ratio < 0.495f ? ratio * 1.010101f : ratio < 0.505f ? 0.5f : 1 - (1 - ratio) * 1.010101f;
        return {ofLeft(std::min(share + 0.5f, 1.0f) * frames), ofRight(std::min(1.5f - share, 1.0f) * frames)};
    }

    bool operator==(const EchoOffsets&) const = default;
    int left = 2, right = 1;
};

class EchoLine {
public:
    void resize(int frames) { cells_.resize(2 * frames); }  // no tap may be longer
    void requestClear() { isClearDue_ = true; }             // any thread; done before the next block

    void startBlock(float controlStep, int frames) {
        if (isClearDue_ && isClearDue_.exchange(false)) written_ = 0;
        taps.startBlock(controlStep, frames);
    }
    bool isEmpty() const { return cells_.length() == 0; }  // before the first resize()

    // The tap at one of the offsets, or that many cells nearer.
    float read(int EchoOffsets::*side, int nearer = 0) {
        return taps.blend([&](const EchoOffsets& offsets) {
            const int distance = offsets.*side - nearer, cell = cells_.position - distance;
            return distance > written_ ? 0 : cells_[cell < 0 ? cell + cells_.length() : cell];
        });
    }
    float ofLongerTap(float left, float right) const {
        return taps.blend([=](const EchoOffsets& offsets) { return offsets.left > offsets.right ? left : right; });
    }
    void write(float left, float right) {
        cells_[cells_.position] = left;
        cells_[cells_.position + 1] = right;
        cells_.position += 2;
        written_ = std::min(written_ + 2, cells_.length());
        if (cells_.position == cells_.length()) cells_.position = 0;
    }

    Crossfade<EchoOffsets> taps;

private:
    WorkBuffer cells_;
    // Cells since the line was cleared. Older ones read as silence: wiping megabytes would take too long for a block.
    int written_ = 0;
    std::atomic<bool> isClearDue_{false};
};

}  // namespace Zov::N4
