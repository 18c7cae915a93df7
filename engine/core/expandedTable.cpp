#include "engine/core/expandedTable.h"

#include <deque>

namespace Zov::N4 {
namespace {

const char* numbered(const char* text, int number) {
    static std::deque<std::string> texts;  // records only point to theirs
    const std::string_view pattern = text ? text : "";
    const auto place = pattern.find('%');
    if (place == pattern.npos) return text;
    texts.push_back(std::string(pattern).replace(place, 1, std::to_string(number)));
    return texts.back().c_str();
}

}  // namespace

std::vector<ParameterRecord> expandedTable(int count, std::initializer_list<ParameterRecord> rows) {
    std::vector<ParameterRecord> table;
    for (const ParameterRecord* row = rows.begin(); row != rows.end(); ++row) {
        const bool repeats = row->key && std::string_view(row->key).find('%') != std::string_view::npos;
        const int end = !repeats ? row->index + 1 : row + 1 == rows.end() ? count : row[1].index;
        for (int index = row->index; index < end; ++index) {
            ParameterRecord& made = table.emplace_back(*row);
            made.index = index;
            made.key = numbered(row->key, index - row->index + 1);
            made.label = numbered(row->label, index - row->index + 1);
        }
    }
    return table;
}

}  // namespace Zov::N4
