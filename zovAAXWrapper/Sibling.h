// The binding serves a family of products, five of which treat parameters in ways of their own.
#pragma once

#include <string>

#include "framework/kxParameterType.h"

class Sibling {
public:
    Sibling() = default;  // none of the five, as Zelk
    explicit Sibling(std::string productName);

    bool mayHandleControls() const { return product_ != None; }  // takes a session's values by itself, if it says so
    bool wantsHostChanges() const { return product_ == None || product_ == Quenta; }  // at its editor

    // How the host sees a parameter that isn't a switch.
    struct Range {
        int steps;    // 0: continuous
        float scale;  // the plug-in's value for the host's 1
    };
    Range rangeOf(int index, const kxParameterType* type) const;

private:
    enum Product { None, Ombrel, Kestle, Morvell, Quenta, Dravin } product_ = None;
};
