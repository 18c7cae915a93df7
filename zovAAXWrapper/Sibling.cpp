#include "zovAAXWrapper/Sibling.h"

#include <utility>

Sibling::Sibling(std::string productName) {
    for (char& c : productName)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    for (const auto& [product, name] : {std::pair(Ombrel, "ombrel"),
                                        {Kestle, "kestle"},
                                        {Morvell, "morvell"},
                                        {Quenta, "quenta"},
                                        {Dravin, "dravin"}})
        if (productName.find(name) != std::string::npos) product_ = product;
}

Sibling::Range Sibling::rangeOf(int index, const kxParameterType* type) const {
    if (!type || type->getStepCount() <= 0) return {0, 1};
    const int steps = type->getStepCount() + 1;
    if (product_ != Quenta) return {steps, 1};
    const bool hasSixSteps = index == 284 || index == 317 || index == 603 || index == 636;
    return hasSixSteps ? Range{6, 6.0f / 11} : Range{steps, type->hostScale()};
}
