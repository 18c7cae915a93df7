// The parameter table of a delay whose taps all have the same rows.
#pragma once

#include <algorithm>
#include <deque>
#include <initializer_list>
#include <string>
#include <vector>

#include "framework/kxDSP.h"

namespace Zov::N4 {

class TapTable {
public:
    struct Row {
        std::string key, label;  // '#' stands for the tap's number
        const kxParameterType* type;
        std::vector<float> defaults;  // one for each tap, or one for all
    };

    // The indices count through: first `before`, then tap after tap, then `after`.
    TapTable(std::vector<ParameterRecord> before, int tapCount, const std::vector<Row>& rows,
             std::initializer_list<ParameterRecord> after = {})
        : records_(std::move(before)) {
        for (int tap = 0; tap < tapCount; ++tap)
            for (const Row& row : rows)
                records_.push_back({static_cast<int>(records_.size()), numbered(row.key, tap), 0,
                                    row.defaults[tap % row.defaults.size()], numbered(row.label, tap), row.type});
        records_.insert(records_.end(), after);
    }
    TapTable(const TapTable&) = delete;

    const std::vector<ParameterRecord>& records() const { return records_; }

private:
    const char* numbered(std::string text, int tap) {
        std::ranges::replace(text, '#', static_cast<char>('1' + tap));
        return texts_.emplace_back(std::move(text)).c_str();
    }

    std::vector<ParameterRecord> records_;
    std::deque<std::string> texts_;
};

}  // namespace Zov::N4
