#include "engine/dsp/TunedFilterPair.h"

#include <algorithm>
#include <cmath>

namespace {

float withinRange(float frequency) {
    return std::clamp(frequency, 0.0004f, 0.999f);
}

}  // namespace

void FilterPairTuning::setPosition(float frequency) {
    position_ = withinRange(frequency);
    const double angle = position_ * 1.5707964f;
    b_ = (std::cos(angle) - std::sin(angle)) / (std::cos(angle) + std::sin(angle));
    // The same pair of prototypes, bent so that their crossover moves to the frequency.
    const double first = 1 + 0.1489 * b_ * b_, second = 1 + 0.6017 * b_ * b_;
    k1_ = 2.2978 * b_ / first;
    k2_ = -(b_ * b_ + 0.1489) / first;
    k3_ = 3.2034 * b_ / second;
    k4_ = -(b_ * b_ + 0.6017) / second;
}

bool FilterPairTuning::travelTo(float frequency, float seconds) {
    constexpr float octavesPerSecond = 30;  // faster than a hand turns a knob
    const float goal = withinRange(frequency);
    if (goal == position_) return false;
    const float reach = std::exp2(octavesPerSecond * seconds);
    setPosition(std::clamp(goal, position_ / reach, position_ * reach));
    return position_ != goal;
}
