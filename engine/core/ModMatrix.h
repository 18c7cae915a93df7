// The modulation matrix of an instrument: rows that add a source to a destination of the voice.
#pragma once

#include <array>

#include "engine/core/PatchState.h"
#include "engine/dsp/Noise.h"
#include "framework/kxParameterType.h"

namespace Zov::N4 {

using ModMatrixRow = PatchModulationRow;

// The places in the matrix's lists.
// clang-format off
namespace ModSource {
enum : int {
    None, Lfo1, Lfo2, Lfo3, Lfo4, FilterEnvelope, AmpEnvelope, PitchBend, Aftertouch, PolyPressure, ModWheel, Breath,
    Wheel3, Foot, Sustain, SoftPedal, Knob1, Knob6 = Knob1 + 5, BusA, BusB, Gate, Legato, Velocity, OffVelocity, Key,
    Pitch, Constant, Alternate, Random, Count
};
}
namespace ModDestination {
enum : int {
    None, Delay, Pitch, Cutoff, Resonance, Amp, Pan, FilterAttack, FilterHold, FilterDecay, FilterRelease, AmpAttack,
    AmpHold, AmpDecay, AmpRelease, Lfo3Rate, Lfo4Rate, BusA, BusB, Count
};
}
// clang-format on

class ModMatrix {
public:
    static constexpr int rowCount = 16, fieldCount = 5;
    enum Field : int { Source, Modifier, Amount, Destination, Depth };

    static const kxParameterTypeString sourceType;
    static const kxParameterTypeString modifierType;  // the sources, then the operators
    static const kxParameterTypeString destinationType;
    static const char* const destinationNames;  // for instruments that append their own
    static const kxParameterType& amountType(int modifier);
    static const kxParameterType& depthType(int destination);

    // `value` is normalised, `step` what the parameter's type makes of it: the index for the three lists.
    void setParameter(int index, float value, int step);  // row * 5 + field; any one thread
    const ModMatrixRow& row(int index) const { return rows_[index]; }
    int usedRows() const { return usedRows_; }              // up to the last one with a destination
    int generation() const { return generation_; }          // rises with every change
    void stateChanged() { generation_ = generation_ + 1; }  // the patch's own rows did

    void prepare() { random_.restart(); }
    Noise& random() { return random_; }  // for the entries of all voices; audio thread

    // For rows that stand alone: the destination has to be set before the depth.
    static void setField(ModMatrixRow& row, int field, float value, int step);

private:
    std::array<ModMatrixRow, rowCount> rows_;
    std::array<Relaxed<float>, rowCount> depths_ = filled();  // normalised
    Relaxed<int> usedRows_ = 0, generation_ = 0;
    Noise random_;

    static std::array<Relaxed<float>, rowCount> filled() {
        std::array<Relaxed<float>, rowCount> depths;
        depths.fill(0.5f);
        return depths;
    }
};

// One row made ready for a voice: it runs every control tick, after the destinations were set to their base values.
class ModMatrixEntry {
public:
    // `modifier` is null for none and for operators. `tickScale` is ln(100 / ticks a second). An operator that stays
    // the same goes on from where it was.
    void compile(const ModMatrixRow& row, const float* source, const float* modifier, float* destination,
                 float tickScale, Noise& random);
    void forgetState() { operator_ = 0; }

    void apply() {
        if (form_ == Adding)
            *destination_ += ((modifier_ ? *modifier_ * k1_ : 0) + k2_) * *source_;
        else
            applyOther();
    }

private:
    enum Form : int { Adding, Scaling, Offsetting, Operating, OperatingScaled };

    void applyOther();
    float operate(float s);  // the operator's result, before its output factor

    Form form_ = Adding;
    int operator_ = 0;  // index in the modifier list, 0 for none
    const float* source_ = nullptr;
    const float* modifier_ = nullptr;
    float* destination_ = nullptr;
    Noise* random_ = nullptr;
    float k1_ = 0, k2_ = 0, base_ = 0;
    float centre_ = 0;             // X-Fade's centre, Curve's direction, Quantize's offset
    float value_ = 0, other_ = 0;  // running state
};

// The gain of a key or velocity zone: 0 outside low..high, with fades inside it whose widths are given as reciprocals.
struct FadeZone {
    float low = 0, high = 127, lowFade = 1, highFade = 1;
};
inline float zoneGain(const FadeZone& zone, float value) {
    if (value < zone.low || value > zone.high) return 0;
    const float rise = (value - zone.low + 1) * zone.lowFade, fall = (zone.high - value + 1) * zone.highFade;
    return rise < 1 ? rise : fall < 1 ? fall : 1;
}

}  // namespace Zov::N4
