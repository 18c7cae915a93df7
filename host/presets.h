// The presets, morph paths and shared content that come with the product, for a user who lacks them.
#pragma once

#include <filesystem>

// Copies them from the folder that holds both to where the instrument looks, unless something is there. Complains on
// stderr when that fails: the instrument plays without them.
void installPresets(const std::filesystem::path& presets);

// The same for the shared content folder, but file by file: what is missing is added, what is there stays.
void installContent(const std::filesystem::path& content);
