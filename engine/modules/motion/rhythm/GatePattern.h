// One pattern of the trance gate, and the set that comes with it.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "framework/kxParameterType.h"
#include "framework/realtime.h"

namespace Zov::N4 {

// Its bytes are what patches store and what an editor changes in place, at any time and to any value: the number of
// steps, then five bytes of 0..150 for each of 32 steps.
class GatePattern {
public:
    static constexpr int factoryCount = 32;
    static const kxParameterTypeString factoryNames;

    struct Step {
        float gate, cutoff, damping, volume, pan;  // 0..1
    };

    GatePattern() { clear(); }
    void clear();  // 16 steps with everything in the middle
    void loadFactory(int number);
    bool read(std::span<const char> bytes);  // fewer than all leave the rest; false when refused

    int stepCount() const;  // 1..32
    void setStepCount(int count);
    Step step(int index) const;

    const void* data(int& length) const {
        length = sizeof bytes_;
        return bytes_.data();
    }

private:
    static constexpr int mostSteps = 32, stepSize = 5, largest = 150;

    std::array<Relaxed<std::uint8_t>, 1 + mostSteps * stepSize> bytes_;
    static_assert(sizeof bytes_ == 161);
};

}  // namespace Zov::N4
