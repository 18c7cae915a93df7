// The presets, morph paths and shared content that come with the product, for a user who lacks them.
#pragma once

#include <filesystem>

#include "host/Instance.h"

// Copies them from the folder that holds both to where the instrument looks, unless something is there. Complains on
// stderr when that fails: the instrument plays without them.
void installPresets(const std::filesystem::path& presets);

// What the host opens with when it has no session: a rich sound from that folder, where a new instance has a bare
// sawtooth. Complains on stderr and answers nothing when it can't be read.
std::vector<Chunk> openingSession(const std::filesystem::path& presets);

// Copies the shared content folder file by file: what is missing is added, what is there stays.
void installContent(const std::filesystem::path& content);
