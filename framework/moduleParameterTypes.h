// Parameter types that only some of the engine's modules use.
#pragma once

#include "framework/kxParameterType.h"
#include "framework/realtime.h"

// A level in even steps of decibels; the lowest value means no signal at all.
class kxParameterTypeLin_dB : public kxParameterTypeCutBoost {
public:
    using kxParameterTypeCutBoost::kxParameterTypeCutBoost;
    std::string getValueText(float x) const override;
    float gain(float x) const;
};

// Left and right with 0..100 each, or the centre. The letters stand for left, centre and right.
class kxParameterTypePan : public kxParameterTypeFloat {
public:
    explicit kxParameterTypePan(const char* letters = "LCR") : kxParameterTypeFloat(0, 200, letters) {}
    std::string getValueText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;
};

// MIDI notes 0..127, from -1 on with a first entry "-" that means none.
class kxParameterTypeNote : public kxParameterTypeInt {
public:
    explicit kxParameterTypeNote(int first = 0) : kxParameterTypeInt(first, 127 - first) {}
    std::string getValueText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;

    static Relaxed<int> middleOctave;  // that of note 60; 0 shows numbers in place of names
};

// 0..steps, with a word for 0.
class kxParameterTypeOff123 : public kxParameterTypeInt {
public:
    kxParameterTypeOff123(const char* off, int steps) : kxParameterTypeInt(0, steps), off_(off) {}
    std::string getValueText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;

private:
    const char* off_;
};

// Milliseconds, shown in seconds from one second on. A number without a unit is read in the one that is shown.
class kxParameterTypeDelayTime : public kxParameterTypeSquared {
public:
    explicit kxParameterTypeDelayTime(float shown = 1) : kxParameterTypeSquared(1, 4000, "%.0f", "ms"), shown_(shown) {}
    std::string getValueText(float x) const override;
    std::string getUnitText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;

private:
    bool showsSeconds(float x) const { return realValue(x) * shown_ >= 999.5f; }
    float shown_;  // share of the real value that the text tells
};

// The time in which a delay line repeats itself while its echoes take turns between the sides: the text tells their
// distance, half of it.
class ParameterInfoDelayTime : public kxParameterTypeDelayTime {
public:
    ParameterInfoDelayTime() : kxParameterTypeDelayTime(0.5f) {}
};

// A part of a longer delay, shown as an absolute time. `scale` is the longest: seconds, or sixteenths when synced.
class kxParameterTypeDelay : public kxParameterTypeFloat {
public:
    kxParameterTypeDelay(float scale, bool synced, bool squared)
        : kxParameterTypeFloat(0, scale, "%.2f", "s"), synced_(synced), squared_(squared) {}
    std::string getValueText(float x) const override;
    std::string getUnitText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;

private:
    double shown(float x) const;
    bool synced_, squared_;
};

// The ratio of two delay times, 50:100 .. 100:50. Modules use the normalised value.
class kxParameterTypeDelayRatio : public kxParameterTypeFloat {
public:
    kxParameterTypeDelayRatio() : kxParameterTypeFloat(0, 100, "%.2f") {}
    std::string getValueText(float x) const override;
};

// Balance of a low and a high part, 100:0 .. 0:100.
class kxParameterTypeLoHiBal : public kxParameterTypeFloat {
public:
    kxParameterTypeLoHiBal() : kxParameterTypeFloat(0, 100, "%.0f") {}
    std::string getValueText(float x) const override;
};

// Types whose text bends the normalised value, which is what the signal path uses.
class kxParameterTypeShown : public kxParameterTypeFloat {
public:
    using kxParameterTypeFloat::kxParameterTypeFloat;
    std::string getValueText(float x) const override { return format(shown(x)); }
    float valueFromText(const std::string& text, float current) const override;

protected:
    virtual double shown(double x) const = 0;
    virtual double unshown(double value) const = 0;
};

// Reverb times, up to endless.
class kxParameterTypeW2RevT : public kxParameterTypeShown {
public:
    kxParameterTypeW2RevT() : kxParameterTypeShown(0.45f, 144, "%.1f", "s") {}
    std::string getValueText(float x) const override;

protected:
    double shown(double x) const override { return (x + 0.45) / (1 - x); }
    double unshown(double value) const override { return (value - 0.45) / (value + 1); }
};
using kxParameterTypeW5RevT = kxParameterTypeW2RevT;

// 1:1 .. 100:1
class kxParameterTypeRatioDyn3 : public kxParameterTypeShown {
public:
    kxParameterTypeRatioDyn3() : kxParameterTypeShown(1, 100, "%.1f:1") {}

protected:
    double shown(double x) const override { return 1 / (1 - 0.99 * x); }
    double unshown(double value) const override { return (1 - 1 / value) / 0.99; }
};

class kxParameterTypeCompressorRatio : public kxParameterTypeRatioDyn3 {
public:
    std::string getValueText(float x) const override;  // high ratios without a fraction
};

// Quality of a filter, 0.5 .. 10.
class kxParameterTypeQ : public kxParameterTypeShown {
public:
    kxParameterTypeQ() : kxParameterTypeShown(0.5f, 10, "%.2f") {}

protected:
    double shown(double x) const override { return 1 / (2 - 1.9 * x); }
    double unshown(double value) const override { return (2 - 1 / value) / 1.9; }
};

// Exponential types with an end stop that has a name in place of a value: x from `from` to `to`.
class kxParameterTypeExpWithStop : public kxParameterTypeExp {
public:
    std::string getValueText(float x) const override;
    std::string getUnitText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;

protected:
    struct Stop {
        float from, to;
        const char *text, *unit;
    };
    kxParameterTypeExpWithStop(float min, float max, const char* format, const char* unit, Stop stop)
        : kxParameterTypeExp(min, max, format, unit), stop_(stop) {}

private:
    bool isStopped(float x) const { return x >= stop_.from && x <= stop_.to; }
    Stop stop_;
};

constexpr float above99 = 0.99000007f;  // the next value above 0.99

class kxParameterTypeFbkDel : public kxParameterTypeExpWithStop {
public:
    kxParameterTypeFbkDel() : kxParameterTypeExpWithStop(0.05f, 4, nullptr, "s", {above99, 1, "Linked", ""}) {}
};

class kxParameterTypeWidthAllpass : public kxParameterTypeExpWithStop {
public:
    kxParameterTypeWidthAllpass() : kxParameterTypeExpWithStop(63, 16000, nullptr, "Hz", {above99, 1, "", "Off"}) {}
};

class kxParameterTypeFilterHP_withOff : public kxParameterTypeExpWithStop {
public:
    kxParameterTypeFilterHP_withOff() : kxParameterTypeExpWithStop(20, 20000, nullptr, "Hz", {0, 0, "Off", ""}) {}
};

class kxParameterTypeFilterLP_withOff : public kxParameterTypeExpWithStop {
public:
    kxParameterTypeFilterLP_withOff() : kxParameterTypeExpWithStop(20, 20000, nullptr, "Hz", {1, 1, "Off", ""}) {}
};

class kxParameterTypeGlide : public kxParameterTypeExpWithStop {
public:
    kxParameterTypeGlide() : kxParameterTypeExpWithStop(1, 2000, "%.0f", "ms", {0, 0.000999f, "Off", ""}) {}
};

class kxParameterTypeExpInf : public kxParameterTypeExpWithStop {
public:
    kxParameterTypeExpInf() : kxParameterTypeExpWithStop(0.01f, 100, nullptr, "s", {0.99f, 1, "inf", "s"}) {}
};

// The instruments' envelope times, 0..longest seconds.
class N4EnvelopeTime : public kxParameterTypeFloat {
public:
    explicit N4EnvelopeTime(float longest) : kxParameterTypeFloat(0, longest, "%.2f", "s") {}
    std::string getValueText(float x) const override;
    std::string getUnitText(float x) const override;

protected:
    double curve(double x) const override;
    double inverse(double real) const override;
};

// The same as a count of sixteenths.
class N4EnvelopeTimeSync : public N4EnvelopeTime {
public:
    using N4EnvelopeTime::N4EnvelopeTime;
    std::string getValueText(float x) const override;
    std::string getUnitText(float) const override { return "/16th"; }
};

// Names along a range.
class kxParameterTypeVowel : public kxParameterTypeFloat {
public:
    kxParameterTypeVowel() : kxParameterTypeFloat(0, 1, "%.2f") {}
    std::string getValueText(float x) const override;
};

// A wave between triangle or noise, saw, square and narrow pulse.
class kxParameterTypeOstralWave : public kxParameterTypeFloat {
public:
    explicit kxParameterTypeOstralWave(const char* firstShape)
        : kxParameterTypeFloat(0, 300, "%.0f"), firstShape_(firstShape) {}
    std::string getValueText(float x) const override;

private:
    const char* firstShape_;
};

// A wave between saw with its octave, saw, square and sine.
class kxParameterTypeWaveform : public kxParameterTypeFloat {
public:
    kxParameterTypeWaveform() : kxParameterTypeFloat(0, 1, "%.2f") {}
    std::string getValueText(float x) const override;
};

// What an envelope moves of an equaliser.
class kxParameterTypeEQEnv : public kxParameterTypeFloat {
public:
    kxParameterTypeEQEnv() : kxParameterTypeFloat(0, 1, "%.2f") {}
    std::string getValueText(float x) const override;
};

class kxParameterTypeAttck : public kxParameterTypeFloat {
public:
    kxParameterTypeAttck() : kxParameterTypeFloat(0, 1, "%.2f") {}
    std::string getValueText(float x) const override;
};
