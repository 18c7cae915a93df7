// How a parameter's value, always 0..1, reads as steps, as a real value and as text.
#pragma once

#include <string>
#include <vector>

// Objects are static and shared by all instances. Texts are UTF-8 and the same in every locale.
class kxParameterType {
public:
    virtual ~kxParameterType() = default;

    virtual int getStepCount() const { return steps_; }  // last index minus first; 0 for a continuous type
    int firstStep() const { return first_; }
    int stepOf(float x) const;          // first + nearest of steps * x
    float valueOfStep(int step) const;  // 0 at or below the first, 1 past the last

    virtual float realValue(float x) const;
    virtual std::string getValueText(float x) const;
    virtual std::string getUnitText(float x) const;
    virtual float valueFromText(const std::string& text, float current) const;  // current when it can't be read
    virtual float valueFromNote(int note) const;                                // MIDI note 0..127
    // For what a user confirms in a field: the text that it showed changes nothing, though it lacks digits and the
    // unit's prefix.
    float valueFromEntry(const std::string& text, float current) const;
    virtual float hostScale() const { return 1; }
    int listStamp() const { return listStamp_; }  // changes when the list of value names does

protected:
    kxParameterType(int first, int steps, const char* format, const char* unit)
        : first_(first), steps_(steps), format_(format), unit_(unit) {}

    int first_, steps_;
    const char* format_;  // of printf, for one number; the class says which kind
    const char* unit_;
    int listStamp_ = 0;
};

// Whole numbers first..first + steps. Zero has no sign.
class kxParameterTypeInt : public kxParameterType {
public:
    kxParameterTypeInt(int first, int steps, const char* format = "%d", const char* unit = "")
        : kxParameterType(first, steps, format, unit) {}
    float valueFromText(const std::string& text, float current) const override;
};

// One name out of a list, given as "First|Second|Third".
class kxParameterTypeString : public kxParameterType {
public:
    explicit kxParameterTypeString(const char* names, const char* unit = "") : kxParameterType(0, 0, "%s", unit) {
        setValueNames(names);
    }
    void setValueNames(const std::string& names);
    const std::vector<std::string>& valueNames() const { return names_; }
    std::string getValueText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;

private:
    std::vector<std::string> names_;
};

class kxParameterTypeOnOff : public kxParameterType {
public:
    kxParameterTypeOnOff() : kxParameterType(0, 1, "%s", "") {}
    std::string getValueText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;
};

// min..max in a straight line. Base of all continuous types: a subclass bends the line with curve() and its inverse.
class kxParameterTypeFloat : public kxParameterType {
public:
    kxParameterTypeFloat(float min, float max, const char* format, const char* unit = "")
        : kxParameterType(0, 0, format, unit), min_(min), max_(max) {}
    float realValue(float x) const override;
    std::string getValueText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;
    float min() const { return min_; }
    float max() const { return max_; }

protected:
    virtual double curve(double x) const { return min_ + (static_cast<double>(max_) - min_) * x; }
    virtual double inverse(double real) const { return (real - min_) / (static_cast<double>(max_) - min_); }
    std::string format(double real) const;  // without a sign before a value that prints as zero

    float min_, max_;
};

class kxParameterTypePercent : public kxParameterTypeFloat {
public:
    kxParameterTypePercent() : kxParameterTypeFloat(0, 100, "%.0f", "%") {}
};

class kxParameterTypeBiPercent : public kxParameterTypeFloat {
public:
    kxParameterTypeBiPercent() : kxParameterTypeFloat(-100, 100, "%+.0f", "%") {}
};

class kxParameterTypeCutBoost : public kxParameterTypeFloat {
public:
    kxParameterTypeCutBoost(float min, float max, const char* format = "%+.1f", const char* unit = "dB")
        : kxParameterTypeFloat(min, max, format, unit) {}
};

// x^2 between min and max.
class kxParameterTypeSquared : public kxParameterTypeFloat {
public:
    using kxParameterTypeFloat::kxParameterTypeFloat;

protected:
    double curve(double x) const override;
    double inverse(double real) const override;
};

// max * |y| y with y = 2x - 1: fine around the centre.
class kxParameterTypeBiSquared : public kxParameterTypeFloat {
public:
    using kxParameterTypeFloat::kxParameterTypeFloat;

protected:
    double curve(double x) const override;
    double inverse(double real) const override;
};

class kxParameterTypePower : public kxParameterTypeFloat {
public:
    kxParameterTypePower(float min, float max, float exponent, const char* format, const char* unit = "")
        : kxParameterTypeFloat(min, max, format, unit), exponent_(exponent) {}

protected:
    double curve(double x) const override;
    double inverse(double real) const override;

private:
    float exponent_;
};

// min..max in equal ratios. Without a format the text has three digits and the unit a prefix: "1.25" "kHz".
class kxParameterTypeExp : public kxParameterTypeFloat {
public:
    using kxParameterTypeFloat::kxParameterTypeFloat;
    std::string getValueText(float x) const override;
    std::string getUnitText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;

protected:
    double curve(double x) const override;
    double inverse(double real) const override;
};

// The same with y |y|, y = 2x - 1, as its run: fine around the geometric mean.
class kxParameterTypeWarpedExp : public kxParameterTypeExp {
public:
    using kxParameterTypeExp::kxParameterTypeExp;

protected:
    double curve(double x) const override;
    double inverse(double real) const override;
};

// max dB at 1, falling with the square of x; "-Inf" below min.
class kxParameterTypedB : public kxParameterTypeFloat {
public:
    kxParameterTypedB(float min, float max, const char* format = "%.1f", const char* unit = "dB")
        : kxParameterTypeFloat(min, max, format, unit) {}
    std::string getValueText(float x) const override;
    float valueFromText(const std::string& text, float current) const override;
    float valueFromdB(float dB) const { return static_cast<float>(inverse(dB)); }

protected:
    double curve(double x) const override;
    double inverse(double real) const override;
};

// min..1..max Hz, 1 Hz in the middle: a straight line below, a cubic above.
class kxParameterTypeLfoRate : public kxParameterTypeFloat {
public:
    kxParameterTypeLfoRate(float min, float max) : kxParameterTypeFloat(min, max, nullptr, "Hz") {}
    std::string getValueText(float x) const override;

protected:
    double curve(double x) const override;
    double inverse(double real) const override;
};
