// Session files: an instance's chunks one after the other.
#pragma once

#include <filesystem>
#include <vector>

#include "host/Instance.h"

// Both throw a std::runtime_error that says what is wrong. A file that can't be written whole leaves the old one.
void writeSession(const std::filesystem::path& path, const std::vector<Chunk>& chunks);
std::vector<Chunk> readSession(const std::filesystem::path& path);
