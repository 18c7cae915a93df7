#include "kxQtGUI/valueText.h"

#include <gtest/gtest.h>

#include "tests/kxQtGUI/pictures.h"

TEST(formatValueText, ReplacesDirectives) {
    struct Requester : ValueStringRequester {
        QString requestValueString(const QString& format, double value) override {
            return QString("<%1 %2>").arg(format).arg(value);
        }
    } requester;
    const struct {
        const char* format;
        double value;
        QString text;
    } cases[] = {{"%.1d", 0.5, "-6.0"},
                 {"%d", 1, "0.00"},
                 {"%+.0d", 1, "+0"},
                 {"%d", 0, "-144.00"},
                 {"%>-60d", 0, "-60.00"},
                 {"%f", 0, "20.00"},
                 {"%f", 1, "20000.00"},
                 {"%f", 0.5, "632.46"},
                 {"%*100.0l %%", 0.25, "25 %"},
                 {"%>-1<1.1l", 0.5, "0.05"},
                 {"%*0.5l", 1, "0.50"},
                 {"%s and 100%", 0.5, "%s and 100%"},
                 {"%.12l", 0.5, "0.500000000"},
                 {"%*l", 0.5, "0.50"},
                 {"%n: %+v", 0.5, "<%n 0.5>: <+%v 0.5>"},
                 {"%.", 0, "%."}};
    for (const auto& [format, value, text] : cases)
        EXPECT_EQ(formatValueText(format, value, &requester), text) << format;
    EXPECT_EQ(formatValueText("%v", 0.5, nullptr), "%v");
}
