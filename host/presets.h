// The product's own presets, for a user who has none.
#pragma once

#include <filesystem>

// Copies them to where the instrument looks, unless something is there. Complains on stderr when that fails: the
// instrument plays without them.
void installPresets(const std::filesystem::path& presets);
