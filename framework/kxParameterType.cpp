#include "framework/kxParameterType.h"

#include <algorithm>
#include <cmath>

#include "framework/text.h"

namespace {

float normalised(double x) {
    return static_cast<float>(x > 0 ? std::min(x, 1.0) : 0.0);
}

std::string withoutBlanks(std::string text) {
    std::erase(text, ' ');
    return text;
}

// x^2 with the sign of x, and back.
double signedSquare(double x) {
    return std::abs(x) * x;
}
double signedRoot(double x) {
    return std::copysign(std::sqrt(std::abs(x)), x);
}

constexpr const char* prefixes[] = {"p", "n", "u", "m", "", "k", "M", "G", "T"};
constexpr int noPrefix = 4;

// The value in the unit that leaves it one to three digits before the point, and that unit's prefix.
struct Scaled {
    double value;
    const char* prefix;
};
Scaled scaled(double value) {
    int prefix = noPrefix;
    for (; std::abs(value) >= 999.5 && prefix + 1 < static_cast<int>(std::size(prefixes)); ++prefix) value /= 1000;
    for (; std::abs(value) < 0.9995 && prefix > 0; --prefix) value *= 1000;
    return {value, prefixes[prefix]};
}

}  // namespace

int kxParameterType::stepOf(float x) const {
    return first_ + static_cast<int>(steps_ * normalised(x) + 0.5f);
}

float kxParameterType::valueOfStep(int step) const {
    if (step <= first_) return 0;
    return std::min(static_cast<float>(step - first_) / static_cast<float>(steps_), 1.0f);
}

float kxParameterType::realValue(float x) const {
    return static_cast<float>(stepOf(x));
}
std::string kxParameterType::getValueText(float x) const {
    std::string text = formatNumber(format_, stepOf(x));
    if (stepOf(x) == 0 && text.starts_with('+')) text.erase(0, 1);
    return text;
}
std::string kxParameterType::getUnitText(float) const {
    return unit_;
}
float kxParameterType::valueFromText(const std::string&, float current) const {
    return current;
}

float kxParameterType::valueFromEntry(const std::string& text, float current) const {
    return withoutBlanks(text) == withoutBlanks(getValueText(current)) ? current : valueFromText(text, current);
}

float kxParameterType::valueFromNote(int note) const {
    return getStepCount() ? valueOfStep(note) : normalised(note / 127.0);
}

float kxParameterTypeInt::valueFromText(const std::string& text, float current) const {
    const auto number = parseNumber(text);
    if (!number) return current;
    return valueOfStep(static_cast<int>(std::clamp(*number, double(first_), double(first_ + steps_))));
}

void kxParameterTypeString::setValueNames(const std::string& names) {
    names_.clear();
    std::size_t start = 0, bar;
    do {
        bar = names.find('|', start);
        names_.push_back(names.substr(start, bar - start));
        start = bar + 1;
    } while (bar != names.npos);
    steps_ = static_cast<int>(names_.size()) - 1;
    ++listStamp_;
}

std::string kxParameterTypeString::getValueText(float x) const {
    return names_[stepOf(x)];
}

float kxParameterTypeString::valueFromText(const std::string& text, float current) const {
    const auto found = std::find_if(names_.begin(), names_.end(), [wanted = withoutBlanks(text)](const auto& name) {
        return withoutBlanks(name) == wanted;
    });
    return found == names_.end() ? current : valueOfStep(static_cast<int>(found - names_.begin()));
}

std::string kxParameterTypeOnOff::getValueText(float x) const {
    return x > 0.5f ? "On" : "Off";
}

float kxParameterTypeOnOff::valueFromText(const std::string& text, float current) const {
    const std::string word = withoutBlanks(text);
    return word == "On" ? 1.0f : word == "Off" ? 0.0f : current;
}

float kxParameterTypeFloat::realValue(float x) const {
    return static_cast<float>(curve(normalised(x)));
}
std::string kxParameterTypeFloat::getValueText(float x) const {
    return format(curve(normalised(x)));
}

float kxParameterTypeFloat::valueFromText(const std::string& text, float current) const {
    const auto number = parseNumber(text);
    if (!number) return current;
    const auto [low, high] = std::minmax(min_, max_);
    return normalised(inverse(std::clamp<double>(*number, low, high)));
}

std::string kxParameterTypeFloat::format(double real) const {
    std::string text = formatNumber(format_, real);
    const bool isZero = text.find_first_of("123456789") == text.npos;
    if (min_ < 0 && isZero && (text[0] == '-' || text[0] == '+')) text.erase(0, 1);
    return text;
}

double kxParameterTypeSquared::curve(double x) const {
    return min_ + (static_cast<double>(max_) - min_) * x * x;
}
double kxParameterTypeSquared::inverse(double real) const {
    return std::sqrt((real - min_) / (static_cast<double>(max_) - min_));
}

double kxParameterTypeBiSquared::curve(double x) const {
    return max_ * signedSquare(2 * x - 1);
}
double kxParameterTypeBiSquared::inverse(double real) const {
    return (signedRoot(real / max_) + 1) / 2;
}

double kxParameterTypePower::curve(double x) const {
    return min_ + (static_cast<double>(max_) - min_) * std::pow(x, exponent_);
}
double kxParameterTypePower::inverse(double real) const {
    return std::pow((real - min_) / (static_cast<double>(max_) - min_), 1.0 / exponent_);
}

double kxParameterTypeExp::curve(double x) const {
    return min_ * std::exp(x * std::log(static_cast<double>(max_) / min_));
}
double kxParameterTypeExp::inverse(double real) const {
    return std::log(real / min_) / std::log(static_cast<double>(max_) / min_);
}

std::string kxParameterTypeExp::getValueText(float x) const {
    const double real = curve(normalised(x));
    if (format_) return format(real);
    const double value = scaled(real).value, size = std::abs(value);
    return formatNumber(size >= 99.95 ? "%.0f" : size >= 9.995 ? "%.1f" : "%.2f", value);
}

std::string kxParameterTypeExp::getUnitText(float x) const {
    return format_ ? unit_ : scaled(curve(normalised(x))).prefix + std::string(unit_);
}

float kxParameterTypeExp::valueFromText(const std::string& text, float current) const {
    auto number = parseNumber(text);
    if (!number) return current;
    // "2 k", "2kHz": a prefix may follow unless the text has the plain unit.
    if (!format_) {
        const std::size_t letter = text.find_first_not_of("+-.0123456789 ");
        const std::string rest = letter == text.npos ? "" : text.substr(letter);
        for (int i = 0; i < static_cast<int>(std::size(prefixes)); ++i)
            if (i != noPrefix && rest.starts_with(prefixes[i]) && rest != unit_)
                *number *= std::pow(1000.0, i - noPrefix);
    }
    const auto [low, high] = std::minmax(min_, max_);
    return normalised(inverse(std::clamp<double>(*number, low, high)));
}

double kxParameterTypeWarpedExp::curve(double x) const {
    return kxParameterTypeExp::curve((signedSquare(2 * x - 1) + 1) / 2);
}
double kxParameterTypeWarpedExp::inverse(double real) const {
    return (signedRoot(2 * kxParameterTypeExp::inverse(real) - 1) + 1) / 2;
}

double kxParameterTypedB::curve(double x) const {
    return x * x < 1e-20 ? -200 : max_ + 20 * std::log10(x * x);
}
double kxParameterTypedB::inverse(double real) const {
    return real < min_ ? 0 : std::pow(10.0, (std::min<double>(real, max_) - max_) * 0.025);
}

std::string kxParameterTypedB::getValueText(float x) const {
    const double real = curve(normalised(x));
    return real < min_ ? "-Inf" : format(real);
}

float kxParameterTypedB::valueFromText(const std::string& text, float current) const {
    const auto number = parseNumber(text);
    return number ? valueFromdB(static_cast<float>(*number)) : current;
}

// With y = x - 0.5: 1 + by below the middle, 1 + by + cy^3 above, reaching min and max at the ends.
double kxParameterTypeLfoRate::curve(double x) const {
    const double y = x - 0.5, b = 2 * (1 - static_cast<double>(min_)), c = 8 * (static_cast<double>(max_) - 1) - 4 * b;
    return (y >= 0 ? (c * y * y + b) * y : b * y) + 1;
}
double kxParameterTypeLfoRate::inverse(double real) const {
    const double b = 2 * (1 - static_cast<double>(min_)), c = 8 * (static_cast<double>(max_) - 1) - 4 * b;
    if (real <= 1) return 0.5 + (real - 1) / b;
    const double k = std::sqrt(b / (3 * c));  // the one real root of y^3 + 3 k^2 y = (real - 1) / c
    return 0.5 + 2 * k * std::sinh(std::asinh((real - 1) / (2 * c * k * k * k)) / 3);
}

std::string kxParameterTypeLfoRate::getValueText(float x) const {
    const double real = curve(normalised(x));
    return formatNumber(real >= 9.95 ? "%.1f" : "%.2f", real);
}
