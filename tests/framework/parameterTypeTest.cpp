#include "framework/kxParameterType.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cmath>
#include <limits>

#include "framework/text.h"

namespace {

TEST(ParameterType, TextAndRealValue) {
    const kxParameterTypeInt octave(-2, 4, "%+d"), voices(1, 15);
    const kxParameterTypeString three("Off|Slow Rise|Fast");
    const kxParameterTypeOnOff onOff;
    const kxParameterTypePercent percent;
    const kxParameterTypeBiPercent biPercent;
    const kxParameterTypeCutBoost boost(-12, 12);
    const kxParameterTypeSquared squared(0, 60, "%.1f");
    const kxParameterTypeBiSquared biSquared(-50, 50, "%+.0f");
    const kxParameterTypePower power(0, 16, 4, "%.2f");
    const kxParameterTypeExp frequency(1000, 20000, nullptr, "Hz"), time(0.001f, 10, nullptr, "s"),
        plain(1, 2000, "%.0f", "ms");
    const kxParameterTypeWarpedExp warped(0.01f, 100, nullptr, "s");
    const kxParameterTypedB level(-100, 12), wide(-100, 0, "%.0f");
    const kxParameterTypeLfoRate rate(0.01f, 10), fastRate(0.01f, 20);

    const struct {
        const kxParameterType& type;
        float x;
        double real;
        const char *text, *unit;
    } cases[] = {
        {octave, 0.5f, 0, "0", ""},
        {octave, 0, -2, "-2", ""},
        {voices, 1, 16, "16", ""},
        {three, 0.24f, 0, "Off", ""},
        {three, 0.25f, 1, "Slow Rise", ""},
        {three, 0.74f, 1, "Slow Rise", ""},
        {three, 0.75f, 2, "Fast", ""},
        {onOff, 0.5f, 1, "Off", ""},  // the text turns only above the middle
        {onOff, 0.6f, 1, "On", ""},
        {percent, 0.5f, 50, "50", "%"},
        {biPercent, 0.5f, 0, "0", "%"},
        {biPercent, 1, 100, "+100", "%"},
        {boost, 0.4999f, -0.0024, "0.0", "dB"},
        {boost, 0.25f, -6, "-6.0", "dB"},
        {squared, 0.5f, 15, "15.0", ""},
        {biSquared, 0.25f, -12.5, "-12", ""},
        {power, 0.5f, 1, "1.00", ""},
        {frequency, 0.75f, 9457.4, "9.46", "kHz"},
        {frequency, 1, 20000, "20.0", "kHz"},
        {frequency, 0, 1000, "1.00", "kHz"},
        {time, 0.75f, 1, "1.00", "s"},
        {time, 0, 0.001, "1.00", "ms"},
        {time, 0.5f, 0.1, "100", "ms"},
        {plain, 1, 2000, "2000", "ms"},
        {warped, 0.5f, 1, "1.00", "s"},
        {warped, 1, 100, "100", "s"},
        {level, 0.5f, -0.0412, "0.0", "dB"},
        {level, 1, 12, "12.0", "dB"},
        {level, 0, -200, "-Inf", "dB"},
        {wide, 0.1f, -40, "-40", "dB"},
        {rate, 0, 0.01, "0.01", "Hz"},
        {rate, 0.5f, 1, "1.00", "Hz"},
        {rate, 1, 10, "10.0", "Hz"},
        {fastRate, 1, 20, "20.0", "Hz"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + " at " + std::to_string(c.x));
        EXPECT_NEAR(c.type.realValue(c.x), c.real, std::abs(c.real) * 1e-4 + 1e-5);
        EXPECT_EQ(c.type.getValueText(c.x), c.text);
        EXPECT_EQ(c.type.getUnitText(c.x), c.unit);
    }
}

TEST(ParameterType, WhatIsShownCanBeTyped) {
    const kxParameterTypeInt whole(1, 15);
    const kxParameterTypeString names("Sine|Saw Up|Square");
    const kxParameterTypeOnOff onOff;
    const kxParameterTypeSquared squared(-5, 60, "%.4f");
    const kxParameterTypeBiSquared biSquared(-50, 50, "%.4f");
    const kxParameterTypePower power(0, 16, 4, "%.4f");
    const kxParameterTypeExp exponential(20, 20000, nullptr, "Hz"), milliseconds(1, 2000, "%.3f", "ms");
    const kxParameterTypeWarpedExp warped(0.001f, 100, nullptr, "s");
    const kxParameterTypedB level(-100, 12, "%.4f");
    const kxParameterTypeLfoRate rate(0.01f, 10);
    for (const kxParameterType* type : std::initializer_list<const kxParameterType*>{
             &whole, &names, &onOff, &squared, &biSquared, &power, &exponential, &milliseconds, &warped, &level, &rate})
        for (const float x : {0.0f, 0.2f, 0.5f, 0.8f, 1.0f}) {
            const std::string text = type->getValueText(x) + " " + type->getUnitText(x);
            const float read = type->valueFromText(text, -1);
            EXPECT_EQ(type->getValueText(read), type->getValueText(x)) << text << " was read as " << read;
            EXPECT_EQ(type->valueFromText("what?", 0.3f), 0.3f);
        }
    EXPECT_FLOAT_EQ(exponential.valueFromText("2 k", 0), exponential.valueFromText("2000", 0));
    EXPECT_EQ(exponential.valueFromText("1e300", 0), 1);
    EXPECT_EQ(squared.valueFromText("-99", 1), 0);
    EXPECT_EQ(whole.valueFromText("1e300", 0), 1);
    EXPECT_EQ(names.valueFromText(" SawUp ", 0), 0.5f);
}

TEST(ParameterType, WildValuesGiveAStepOfTheList) {
    kxParameterTypeString names("A|B|C");
    for (const float x : {-3.0f, 7.0f, std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()})
        EXPECT_FALSE(names.getValueText(x).empty());
    const int stamp = names.listStamp();
    names.setValueNames("A|B");
    EXPECT_EQ(names.getStepCount(), 1);
    EXPECT_NE(names.listStamp(), stamp);
    EXPECT_EQ(names.valueOfStep(5), 1);
    EXPECT_EQ(names.valueOfStep(-5), 0);
}

TEST(ParameterType, AnEntryOfTheShownTextKeepsTheValue) {
    const kxParameterTypeExp seconds(0.001f, 100, nullptr, "s");
    const float attack = seconds.valueFromText("104 ms", 0);
    EXPECT_EQ(seconds.valueFromEntry(" 104", attack), attack);
    EXPECT_NEAR(seconds.realValue(seconds.valueFromEntry("10.4", attack)), 10.4, 1e-3);
    EXPECT_EQ(seconds.valueFromEntry("104", 0), 1);
}

TEST(Text, IsTheSameInEveryLocale) {
    if (!std::setlocale(LC_ALL, "de_DE.UTF-8")) std::setlocale(LC_ALL, "fr_FR.UTF-8");
    EXPECT_EQ(formatNumber("%.8f", 0.1), "0.10000000");
    EXPECT_EQ(formatNumber("100:%.0f", 50), "100:50");
    EXPECT_EQ(formatNumber("%+.1f%%", -2.25), "-2.2%");
    EXPECT_EQ(parseNumber("  +0.5 dB"), 0.5);
    EXPECT_EQ(parseNumber("nan"), std::nullopt);
    EXPECT_EQ(parseNumber("-"), std::nullopt);
    std::setlocale(LC_ALL, "C");

    char buffer[4];
    EXPECT_EQ(formatString(buffer, sizeof buffer, "%d", 12345), 3);
    EXPECT_STREQ(buffer, "123");
}

}  // namespace
