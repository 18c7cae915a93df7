// How a normalised value reads as text on a widget.
#pragma once

#include <QString>

// A widget that asks its binding for the text of a value: "%v" the value, "%u" its unit, "%n" the parameter's name.
class ValueStringRequester {
public:
    virtual ~ValueStringRequester() = default;
    virtual QString requestValueString(const QString& format, double value) = 0;
};

struct ValueDirective {
    char conversion = 0;
    double lower = 0, upper = 1, factor = 1;
};

// Replaces the directives in the format. "%" + modifiers + one of
//   %  a percent sign         l  linear, lower..upper
//   d  decibels of a gain     f  equal ratios, lower..upper
//   n N t u v  the requester's answer
// Modifiers: "+" a sign before positive numbers, ".3" decimals, "*2" factor, ">-60" lower and "<6" upper bound.
// `last` receives the last directive that stands for the value.
QString formatValueText(const QString& format, double value, ValueStringRequester* requester,
                        ValueDirective* last = nullptr);
