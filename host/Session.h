// Session files: an instance's chunks one after the other.
#pragma once

#include "host/Instance.h"
#include "host/files.h"

inline constexpr std::string_view sessionBeginning = "ZovSess1";

// Throws a std::runtime_error when the file can't be written whole, and leaves the old one as it was.
void writeSession(const std::filesystem::path& path, const std::vector<Chunk>& chunks);
std::vector<Chunk> parseSession(Bytes file);  // throws as readFile() expects it
