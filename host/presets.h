// The presets and morph paths that come with the product, for a user who has none.
#pragma once

#include <filesystem>

// Copies them from the folder that holds both to where the instrument looks, unless something is there. Complains on
// stderr when that fails: the instrument plays without them.
void installPresets(const std::filesystem::path& presets);
