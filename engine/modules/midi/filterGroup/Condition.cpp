#include "engine/modules/midi/filterGroup/Condition.h"

#include <algorithm>
#include <cmath>

#include "engine/core/commonTypes.h"

namespace Zov::N4::filterGroup {
namespace {

constexpr double shortestTime = 0.01, timeRange = 9.21034;  // seconds; ln 10,000

}  // namespace

const kxParameterType* rangeTypeOf(Source source) {
    static const kxParameterTypeNote key;
    static const kxParameterTypeInt midiValue{0, 127}, interval{-24, 48, "%+d"}, keyCount{0, 10}, keyswitch{1, 31};
    static const kxParameterTypeExp time{0.01f, 100, "%.2f", "s"};
    switch (source) {
        case Source::Key: return &key;
        case Source::Velocity:
        case Source::ModWheel:
        case Source::SustainPedal:
        case Source::SoftPedal: return &midiValue;
        case Source::PlayingSpeed: return &time;
        case Source::LegatoInterval: return &interval;
        case Source::HeldNotes: return &keyCount;
        case Source::Keyswitch: return &keyswitch;
        default: return &percentType;
    }
}

Condition::Condition(Source source, float low, float high, float fadeLow, float fadeHigh)
    : source_(source),
      isInverted_(high < low),
      low_(edgeAt(low)),
      lowFull_(edgeAt(std::min(low + fadeLow, 1.0f))),
      highFull_(edgeAt(std::max(high - fadeHigh, 0.0f))),
      high_(edgeAt(high)) {}

double Condition::edgeAt(float x) const {
    if (source_ == Source::PlayingSpeed) return x < 0.01f ? 0 : shortestTime * std::exp(timeRange * x);
    const kxParameterType& type = *rangeTypeOf(source_);
    if (type.getStepCount() == 0) return x;
    return type.stepOf(x) - (source_ == Source::Keyswitch);  // they are shown from 1 on
}

float Condition::normalised(double value) const {
    if (source_ == Source::PlayingSpeed)
        return static_cast<float>(std::log(std::max(value / shortestTime, 1.0)) / timeRange);
    return static_cast<float>((value - edgeAt(0)) / (edgeAt(1) - edgeAt(0)));
}

float Condition::gainAt(double value) const {
    if (isInverted_ && (value >= lowFull_ || value <= highFull_)) return 1;
    if (!isInverted_ && (value < low_ || value > high_)) return 0;
    if (lowFull_ > low_ && value >= low_ && value <= lowFull_)
        return static_cast<float>((value - low_) / (lowFull_ - low_));
    if (high_ > highFull_ && value >= highFull_ && value <= high_)
        return static_cast<float>((high_ - value) / (high_ - highFull_));
    return isInverted_ ? 0 : 1;
}

}  // namespace Zov::N4::filterGroup
