#include "engine/core/expandedTable.h"

#include <gtest/gtest.h>

using namespace Zov::N4;

TEST(ExpandedTable, NumbersRowsOnBothSidesOfAGap) {
    std::string keys;
    for (const ParameterRecord& row : expandedTable(5, {{0, "Level%", 0, 0}, {2, nullptr, 0, 0}, {3, "Pan%", 0, 0}}))
        keys += std::to_string(row.index) + (row.key ? row.key : "-") + " ";
    EXPECT_EQ(keys, "0Level1 1Level2 2- 3Pan1 4Pan2 ");
}
