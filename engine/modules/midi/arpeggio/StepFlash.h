// The lamp of an arpeggiator: lit by each step, also by one that was over before the editor looked, then fading.
#pragma once

#include <algorithm>

#include "engine/patterns/requests.h"
#include "framework/keyedData.h"
#include "framework/realtime.h"

namespace Zov::N4 {

class StepFlash {
public:
    static constexpr int key = fourCharCode("stld");  // get: float

    // Audio thread.
    void setSounding(bool sounding) {
        sounding_ = sounding;
        if (sounding) played_.raise(1);
    }
    void forget() { played_.take(); }

    const void* read(int& length) {
        level_ = played_.take() || sounding_ ? 1 : std::max(level_ - 0.3f, 0.0f);
        return answer(level_, length);
    }

private:
    Relaxed<bool> sounding_ = false;
    PendingBits played_;
    float level_ = 0;
};

}  // namespace Zov::N4
