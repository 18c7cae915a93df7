// The values of all host parameters as sessions and preset files store them, in the chunk `elck`.
#pragma once

#include <span>
#include <vector>

std::vector<char> encodeControls(std::span<const float> values);
// The values up to the first damaged record; none unless the data begin as such a chunk does.
std::vector<float> decodeControls(std::span<const char> data);
