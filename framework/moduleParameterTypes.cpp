#include "framework/moduleParameterTypes.h"

#include <algorithm>
#include <cmath>

#include "framework/text.h"

namespace {

// "70%": a share of 0..1.
std::string percent(double share) {
    return formatNumber("%.0f%%", share * 100);
}

// Time in milliseconds of a text with or without its unit.
std::optional<double> milliseconds(const std::string& text, bool secondsByDefault) {
    const auto number = parseNumber(text);
    if (!number) return number;
    const std::size_t unit = text.find_first_of("ms");
    const bool seconds = unit == text.npos ? secondsByDefault : text[unit] == 's';
    return seconds ? *number * 1000 : *number;
}

}  // namespace

std::string kxParameterTypeLin_dB::getValueText(float x) const {
    return x > 0 ? kxParameterTypeCutBoost::getValueText(x) : "-Inf";
}

float kxParameterTypeLin_dB::gain(float x) const {
    return x > 0 ? std::pow(10.0f, realValue(x) / 20) : 0;
}

std::string kxParameterTypePan::getValueText(float x) const {
    const int distance = static_cast<int>(std::abs(x - 0.5f) * max_ + 0.5f);
    if (distance == 0) return std::string("<") + format_[1] + ">";
    return (x <= 0.5f ? format_[0] : format_[2]) + formatNumber(" %d", distance);
}

float kxParameterTypePan::valueFromText(const std::string& text, float current) const {
    const std::string word(trimmed(text));
    if (word.empty()) return current;
    const auto letter = [&word](char wanted) { return (word[0] | 0x20) == (wanted | 0x20); };
    const std::size_t digit = word.find_first_of("0123456789");
    if (digit == word.npos) return word[0] == '<' || letter(format_[1]) ? 0.5f : current;
    const auto distance = std::clamp(static_cast<float>(parseNumber(word.substr(digit)).value_or(0)), 0.0f, max_ / 2);
    return 0.5f + (letter(format_[0]) || word[0] == '-' ? -distance : distance) / max_;
}

Relaxed<int> kxParameterTypeNote::middleOctave = 3;

std::string kxParameterTypeNote::getValueText(float x) const {
    static constexpr const char* names[] = {"C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"};
    const int note = stepOf(x), octave = middleOctave;
    if (note < 0) return "-";
    return octave == 0 ? formatNumber("%d", note) : names[note % 12] + formatNumber("%d", octave + note / 12 - 5);
}

float kxParameterTypeNote::valueFromText(const std::string& text, float current) const {
    const std::string_view word = trimmed(text);
    for (int note = first_; note <= first_ + steps_; ++note) {
        const std::string name = getValueText(valueOfStep(note));
        const auto same = [](char a, char b) { return std::toupper(a) == std::toupper(b); };
        if (std::equal(name.begin(), name.end(), word.begin(), word.end(), same)) return valueOfStep(note);
    }
    return kxParameterTypeInt::valueFromText(text, current);
}

std::string kxParameterTypeOff123::getValueText(float x) const {
    return stepOf(x) == 0 ? off_ : kxParameterTypeInt::getValueText(x);
}

float kxParameterTypeOff123::valueFromText(const std::string& text, float current) const {
    return trimmed(text) == off_ ? 0 : kxParameterTypeInt::valueFromText(text, current);
}

std::string kxParameterTypeDelayTime::getValueText(float x) const {
    const double time = static_cast<double>(realValue(x)) * shown_;
    return showsSeconds(x) ? formatNumber("%.2f", time / 1000) : formatNumber("%.0f", std::max(time, 1.0));
}

std::string kxParameterTypeDelayTime::getUnitText(float x) const {
    return showsSeconds(x) ? "s" : unit_;
}

float kxParameterTypeDelayTime::valueFromText(const std::string& text, float current) const {
    const auto time = milliseconds(text, showsSeconds(current));
    return time ? static_cast<float>(inverse(std::clamp<double>(*time / shown_, min_, max_))) : current;
}

double kxParameterTypeDelay::shown(float x) const {
    return (!synced_ && squared_ ? x * x : x) * max_;
}

std::string kxParameterTypeDelay::getValueText(float x) const {
    const double time = shown(x);
    return synced_ || time >= 0.9995 ? formatNumber("%.2f", time) : formatNumber("%.0f", time * 1000);
}

std::string kxParameterTypeDelay::getUnitText(float x) const {
    return synced_ ? "/16th" : shown(x) >= 0.9995 ? "s" : "ms";
}

float kxParameterTypeDelay::valueFromText(const std::string& text, float current) const {
    const auto number = parseNumber(text);
    if (!number) return current;
    const double time = *number > max_ ? *number * 0.001 : *number;  // more than the longest must be milliseconds
    const double x = max_ > 0 ? std::clamp(time / max_, 0.0, 1.0) : 0;
    return static_cast<float>(!synced_ && squared_ ? std::sqrt(x) : x);
}

std::string kxParameterTypeDelayRatio::getValueText(float x) const {
    return x > 0.5f ? formatNumber("100:%.0f", 150 - 100 * x) : formatNumber("%.0f:100", 100 * x + 50);
}

std::string kxParameterTypeLoHiBal::getValueText(float x) const {
    return formatNumber("%.0f:", 100 - 100 * x) + formatNumber("%.0f", 100 * x);
}

float kxParameterTypeShown::valueFromText(const std::string& text, float current) const {
    const auto number = parseNumber(text);
    if (!number) return current;
    if (*number <= min_) return 0;
    return *number > max_ ? 1 : static_cast<float>(std::clamp(unshown(*number), 0.0, 1.0));
}

std::string kxParameterTypeW2RevT::getValueText(float x) const {
    return x > 0.99f ? "+inf" : kxParameterTypeShown::getValueText(x);
}

std::string kxParameterTypeCompressorRatio::getValueText(float x) const {
    return x > 0.906f ? formatNumber("%.0f:1", shown(x)) : kxParameterTypeRatioDyn3::getValueText(x);
}

std::string kxParameterTypeExpWithStop::getValueText(float x) const {
    return isStopped(x) ? stop_.text : kxParameterTypeExp::getValueText(x);
}

std::string kxParameterTypeExpWithStop::getUnitText(float x) const {
    return isStopped(x) ? stop_.unit : kxParameterTypeExp::getUnitText(x);
}

float kxParameterTypeExpWithStop::valueFromText(const std::string& text, float current) const {
    const std::string name = *stop_.text ? stop_.text : stop_.unit;
    if (trimmed(text) == name) return stop_.from > 0 ? stop_.to : stop_.from;
    return kxParameterTypeExp::valueFromText(text, current);
}

double N4EnvelopeTime::curve(double x) const {
    return x < 0.5 ? max_ * 0.04 * x * x : max_ * std::exp(((x - 0.5) * 12.42068 + 3) * (x - 0.5) - 4.60517);
}

double N4EnvelopeTime::inverse(double real) const {
    if (real >= max_) return 1;
    return real < 0.01 * max_ ? std::sqrt(25 * real / max_)
                              : 0.28376 * std::sqrt(std::log(real / max_) + 4.7865) + 0.37918;
}

std::string N4EnvelopeTime::getValueText(float x) const {
    const double time = realValue(x);
    if (time < 0.995) return formatNumber(time >= 0.0995 ? "%.0f" : "%.1f", time * 1000);
    return formatNumber(time >= 9.995 ? "%.1f" : "%.2f", time);
}

std::string N4EnvelopeTime::getUnitText(float x) const {
    return realValue(x) >= 0.995f ? "s" : "ms";
}

std::string N4EnvelopeTimeSync::getValueText(float x) const {
    const double count = realValue(x);
    return formatNumber(count >= 9.995 ? "%.1f" : "%.2f", count);
}

std::string kxParameterTypeVowel::getValueText(float x) const {
    static constexpr const char* names[] = {"OO", "OU", "AU", "AH", "AA", "AE", "EA",
                                            "EE", "EH", "ER", "UH", "OH", "OO"};
    return names[static_cast<int>(12.9f * realValue(x))];
}

std::string kxParameterTypeOstralWave::getValueText(float x) const {
    const int n = static_cast<int>(realValue(x) + 0.5f);
    switch (n) {
        case 0: return firstShape_;
        case 100: return "Saw";
        case 200: return "Square";
        case 300: return "1% Pulse";
    }
    if (n < 100) return formatNumber("%d%% Saw", n);
    return n < 200 ? formatNumber("%d%% Sqr", n - 100) : formatNumber("%d%% Pulse", 50 - (n - 200) / 2);
}

std::string kxParameterTypeWaveform::getValueText(float x) const {
    const auto blend = [](double second, const char* firstName, const char* secondName) {
        return percent(1 - second) + firstName + " " + percent(second) + secondName;
    };
    if (x < 0.01f) return "Saw Oct";
    if (x < 0.33f) return blend(1 - (0.33 - x) * 3, "Oct", "Sw");
    if (x < 0.34f) return "Saw";
    if (x < 0.66f) return blend((x - 0.34) * 3, "Sw", "Squ");
    if (x < 0.67f) return "Square";
    return x < 0.99f ? blend((x - 0.67) * 3, "Sq", "Sn") : "Sine";
}

std::string kxParameterTypeEQEnv::getValueText(float x) const {
    if (x == 0.5f) return "Off";
    return (x > 0.5f ? "Freq " : "Gain ") + percent(std::abs(x - 0.5) * 2);
}

std::string kxParameterTypeAttck::getValueText(float x) const {
    if (x == 0.5f) return "Neutral";
    return percent(std::abs(x - 0.5) * 2) + (x > 0.5f ? " Hard" : " Soft");
}
