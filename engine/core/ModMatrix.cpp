#include "engine/core/ModMatrix.h"

#include <algorithm>
#include <cmath>

#include "framework/moduleParameterTypes.h"

namespace Zov::N4 {
namespace {

const std::string sourceNames =
    "-|LFO 1|LFO 2|LFO 3|LFO 4|Filt Env|Amp Env|Pitch Bend|Aftertouch|Poly Press|Mod Wheel|Breath Ctl|Wheel 3"
    "|Foot Ctl|Sustain|Soft Pedal|Knob 1|Knob 2|Knob 3|Knob 4|Knob 5|Knob 6|Bus A|Bus B|Gate|Legato|Vel|Off Vel"
    "|Key|Pitch|Constant|Alternate|Random";
const std::string operatorNames =
    "|Switch|Offset|Scale|Clip +|Clip -|Drive|Wrap|X-Fade|Curve|Exp|Quantize|S&H|Drift|Fade In|Fade Out|Lag|Smooth"
    "|Peak Hold";

enum Operator : int {
    Switch = ModSource::Count,
    Offset,
    Scale,
    ClipHigh,
    ClipLow,
    Drive,
    Wrap,
    CrossFade,
    Curve,
    Exp,
    Quantize,
    SampleHold,
    Drift,
    FadeIn,
    FadeOut,
    Lag,
    Smooth,
    PeakHold
};

const kxParameterTypeFloat shareType{-100, 100, "%+.1f", "%"};
const kxParameterTypeSquared factorType{1, 10, "%.2f", "x"};
const kxParameterTypeString crossFadeType{
    "1/2|2/2|1/3|2/3|3/3|1/4|2/4|3/4|4/4|1/5|2/5|3/5|4/5|5/5|1/6|2/6|3/6|4/6|5/6|6/6"};
const kxParameterTypeInt levelsType{2, 30, "%d", "steps"};
const kxParameterTypeExpInf timeType;
const kxParameterTypeBiSquared semitonesType{-12, 12, "%+.2f", "semi"};

// Operator codes: 0 adds, 1 and 2 scale the amplitude, an operator's own index adds its result, and with one of these
// added to it scales the amplitude.
constexpr int unipolarScaling = 256, scaling = 512;

float depthFor(int destination, float x) {
    const float y = 2 * x - 1;
    switch (destination) {
        case ModDestination::Pitch: return std::abs(x - 0.5f) * (x - 0.5f) * 2.7725887f;
        case ModDestination::Cutoff: return (y + std::copysign(y * y * y * y, y)) * 3.80045f;
        case ModDestination::Lfo3Rate:
        case ModDestination::Lfo4Rate: return (x - 0.5f) * 4.60517f;
        default: return y;
    }
}

// 1: swings around 0, 2: a position around a centre, 0: starts from 0.
int sourceClass(int source) {
    using namespace ModSource;
    if ((source >= Lfo1 && source <= Lfo4) || source == BusA || source == BusB || source == Random) return 1;
    return source == PitchBend || source == Key || source == Pitch ? 2 : 0;
}

int operatorCode(int source, int modifier, int destination) {
    const bool operates = modifier >= Switch;
    if (destination != ModDestination::Amp) return operates ? modifier : 0;
    if (operates) return modifier + (sourceClass(source) == 0 ? unipolarScaling : scaling);
    const int both = sourceClass(source) | sourceClass(modifier);
    return both == 2 ? 0 : both == 0 ? 2 : 1;
}

}  // namespace

const kxParameterTypeString ModMatrix::sourceType{sourceNames.c_str()};
const kxParameterTypeString ModMatrix::modifierType{(sourceNames + operatorNames).c_str()};
const char* const ModMatrix::destinationNames =
    "-|Delay|Pitch|Cutoff|Reso|Amp|Pan|Filt Attack|Filt Hold|Filt Decay|Filt Release|Amp Attack|Amp Hold|Amp Decay"
    "|Amp Release|LFO 3 Rate|LFO 4 Rate|Bus A|Bus B";
const kxParameterTypeString ModMatrix::destinationType{destinationNames};

const kxParameterType& ModMatrix::amountType(int modifier) {
    if (modifier == Scale || modifier == Drive || modifier == Wrap) return factorType;
    if (modifier == CrossFade) return crossFadeType;
    if (modifier == Quantize) return levelsType;
    if (modifier >= SampleHold) return timeType;
    return shareType;
}

const kxParameterType& ModMatrix::depthType(int destination) {
    if (destination == ModDestination::Pitch) return semitonesType;
    return shareType;
}

void ModMatrix::setField(ModMatrixRow& row, int field, float value, int step) {
    switch (field) {
        case Source: row.source = step; break;
        case Modifier: row.modifier = step; break;
        case Amount: row.amount = value; break;
        case Destination: row.destination = step; break;
        case Depth: row.depth = depthFor(row.destination, value); break;
        default: return;
    }
    row.operatorCode = operatorCode(row.source, row.modifier, row.destination);
}

void ModMatrix::setParameter(int index, float value, int step) {
    if (index < 0 || index >= rowCount * fieldCount) return;
    ModMatrixRow& row = rows_[index / fieldCount];
    const int field = index % fieldCount;
    if (field == Depth) depths_[index / fieldCount] = value;
    setField(row, field, value, step);
    if (field == Destination) setField(row, Depth, depths_[index / fieldCount], 0);
    int used = rowCount;
    while (used > 0 && rows_[used - 1].destination == 0) --used;
    usedRows_ = used;
    generation_ = generation_ + 1;
}

void ModMatrixEntry::compile(const ModMatrixRow& row, const float* source, const float* modifier, float* destination,
                             float tickScale, Noise& random) {
    const float amount = row.amount, depth = row.depth, bipolar = 2 * amount - 1;
    const int code = row.operatorCode;
    random_ = &random;
    source_ = source;
    destination_ = destination;
    modifier_ = code >= Switch ? nullptr : modifier;
    k2_ = depth;
    if (code < Switch) {
        operator_ = 0;
        k1_ = modifier ? bipolar * depth : 0;
        if (modifier && bipolar > 0) k2_ = (1 - bipolar) * depth;
        form_ = code == 0 ? Adding : code == 2 && depth < 0 ? Offsetting : Scaling;
        return;
    }

    form_ = code < unipolarScaling ? Operating : OperatingScaled;
    base_ = code < scaling && depth < 0 ? 1 : 1 - std::abs(depth);
    const int newOperator = code & 255;
    const auto rate = [tickScale](float a) { return a > 0.99f ? 0 : std::exp(tickScale - 9.21034f * a); };
    const float shortened = amount < 0.25f ? 2 * amount - 0.25f : amount;
    switch (newOperator) {
        case Switch: k1_ = 1.98f * amount - 0.99f; break;
        case Offset:
        case ClipHigh:
        case ClipLow: k1_ = bipolar; break;
        case Scale:
        case Drive:
        case Wrap: k1_ = 9 * amount * amount + 1; break;
        case CrossFade: {  // 1/2, 2/2, 1/3, 2/3 ... 6/6
            int part = std::lround(19 * amount), parts = 2;
            while (part >= parts) part -= parts++;
            centre_ = static_cast<float>(part) / static_cast<float>(parts - 1);
            k1_ = 0.618f * static_cast<float>(parts - 1);
            break;
        }
        case Curve:
            k1_ = std::abs(bipolar);
            centre_ = amount >= 0.5f ? 1 : 0;
            break;
        case Exp: k1_ = (amount - 0.5f) * 4.60517f; break;
        case Quantize: {
            const int levels = static_cast<int>(std::lround(30 * amount)) + 2;
            k1_ = static_cast<float>(levels) / 2 - 0.000001f;
            centre_ = levels % 2 ? 0.5f : 0;
            k2_ = 2 * depth / static_cast<float>(levels - 1);
            break;
        }
        case SampleHold:
        case FadeIn:
        case FadeOut: k1_ = rate(amount); break;
        case Drift:
        case Lag:
        case Smooth: k1_ = rate(shortened); break;
        case PeakHold: k1_ = 2 * rate(shortened); break;
        default: break;
    }
    if (newOperator == operator_) return;
    operator_ = newOperator;
    value_ = operator_ == Drift ? random.bipolar() : operator_ == FadeOut ? 1 : operator_ >= Lag ? *source : 0;
    other_ = operator_ == Drift ? random.bipolar() : 0;
}

void ModMatrixEntry::applyOther() {
    const float s = *source_;
    if (form_ == Scaling || form_ == Offsetting) {
        const float m = (modifier_ ? *modifier_ * k1_ : 0) + k2_;
        *destination_ *= std::max(0.0f, form_ == Offsetting ? m * s + 1 : 1 - std::abs(m) + m * s);
        return;
    }
    const float result = operate(s);
    if (form_ == Operating)
        *destination_ += result * k2_;
    else if (operator_ == FadeIn || operator_ == FadeOut)
        *destination_ *= std::max(0.0f, (s * k2_ + base_ - 1) * value_ * value_ + 1);
    else
        *destination_ *= std::max(0.0f, result * k2_ + (operator_ == Exp ? 1 : base_));
}

float ModMatrixEntry::operate(float s) {
    switch (operator_) {
        case Switch: return s > k1_ ? 1 : 0;
        case Offset: return s + k1_;
        case Scale: return s * k1_;
        case ClipHigh: return std::min(s, k1_);
        case ClipLow: return std::max(s, k1_);
        case Drive: return std::clamp(s * k1_, -1.0f, 1.0f);
        case Wrap: {
            const float v = std::fmod(s * k1_ + 101, 4.0f);
            return v >= 2 ? 3 - v : v - 1;
        }
        case CrossFade: {
            const float q = (s - centre_) * k1_;
            return std::abs(q) > 0.618f ? 0 : 1 - std::abs(q) - q * q;
        }
        case Curve: {
            const float t = centre_ != 0 ? std::copysign(1.0f, s) : 0;
            return ((s - t) * (s - t) * (s - t) + t - s) * k1_ + s;
        }
        case Exp: return std::exp(s * k1_) - 1;
        case Quantize: return std::floor(s * k1_ + centre_) + 0.5f - centre_;
        case SampleHold:
            other_ -= k1_;
            if (!(other_ > 0)) {
                other_ += 1;
                value_ = s;
            }
            return value_;
        case Drift:
            value_ += (other_ - value_) * k1_;
            if (std::abs(other_ - value_) < 0.1f) other_ = random_->bipolar();
            return s * value_;
        case FadeIn: value_ = std::min(1.0f, value_ + k1_); return value_ * value_ * s;
        case FadeOut: value_ = std::max(0.0f, value_ - k1_); return value_ * value_ * s;
        case Lag: value_ += std::clamp(s - value_, -k1_, k1_); return value_;
        case Smooth: value_ += (s + 1e-8f - value_) * k1_; return value_;
        case PeakHold: value_ = s > value_ ? s : value_ + (s - value_) * k1_; return value_;
        default: return s;
    }
}

}  // namespace Zov::N4
