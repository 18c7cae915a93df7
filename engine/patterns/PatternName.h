// The name of a pattern as data keys carry it: 128 bytes with at most 125 characters.
#pragma once

#include <array>

#include "framework/keyedData.h"

namespace Zov::N4 {

class PatternName {
public:
    bool set(const void* bytes, int length) {  // false, with nothing changed, when it is too long
        const std::string text = textOf(bytes, length);
        if (length > static_cast<int>(field_.size()) || text.size() > 125) return false;
        field_.fill(0);
        text.copy(field_.data(), text.size());
        return true;
    }
    const void* get(int& length) const { return answer(field_, length); }
    const char* text() const { return field_.data(); }

private:
    std::array<char, 128> field_{};
};

}  // namespace Zov::N4
