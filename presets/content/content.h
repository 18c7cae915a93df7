// What modules expect in the shared content folder, made from formulas. Each function writes its files below `folder`
// and throws when it can't.
#pragma once

#include <filesystem>

void makeCabinet(const std::filesystem::path& folder);  // for ConvolutionLeslie
