// One property of the playing, turned into a gain by a range with soft edges.
#pragma once

#include "framework/kxParameterType.h"

namespace Zov::N4::filterGroup {

// clang-format off
enum class Source {
    Key, Velocity, ModWheel, SustainPedal, SoftPedal, PlayingSpeed, LegatoInterval, HeldNotes, Random,
    FirstKnob, Keyswitch = FirstKnob + 6,
};
// clang-format on
inline constexpr int sourceCount = static_cast<int>(Source::Keyswitch) + 1;

const kxParameterType* rangeTypeOf(Source source);  // how the ends of its range are shown

// Measured values are in the source's unit: 0..127, seconds, semitones, keys, 0..1, or keyswitches from 0 on.
class Condition {
public:
    Condition() = default;
    // From normalised values. With `high` below `low` the range is what lies outside of them.
    Condition(Source source, float low, float high, float fadeLow, float fadeHigh);

    Source source() const { return source_; }
    double opensAt() const { return lowFull_; }  // where a rising value reaches gain 1
    float gainAt(double value) const;
    float normalised(double value) const;

private:
    double edgeAt(float x) const;

    Source source_ = Source::Key;
    bool isInverted_ = false;
    double low_ = 0, lowFull_ = 0, highFull_ = 0, high_ = 0;
};

}  // namespace Zov::N4::filterGroup
