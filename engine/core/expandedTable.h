// Parameter tables of modules that have the same row for each of their slots, lanes or pads.
#pragma once

#include <initializer_list>
#include <vector>

#include "framework/kxDSP.h"

namespace Zov::N4 {

// A row with "%" in its key stands for all up to the next row's index, or up to `count`; key and label number them
// from 1 on.
std::vector<ParameterRecord> expandedTable(int count, std::initializer_list<ParameterRecord> rows);

}  // namespace Zov::N4
