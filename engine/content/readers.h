// How content::load tells files apart and reads each kind. Readers answer null when a file can't be decoded; none of
// them reads outside the file or allocates more than its size justifies.
#pragma once

#include <optional>
#include <string_view>

#include "engine/content/Sample.h"

namespace Zov::N4::content {

std::string withSlashes(const char* path);          // backslashes become slashes; a null path is empty
std::string absolutePath(const std::string& path);  // relative ones lie in the shared content folder
std::string sharedFolder(const char* name);         // below the folder that all of the maker's products share
std::string endingOf(std::string_view path);        // in lower case, without its dot
Kind kindOf(std::string_view path);                 // by the ending
bool isLoopFile(std::string_view path);

// The whole file; nothing when it is longer than the limit or can't be read.
std::optional<std::string> readAll(N4File& file, std::int64_t limit);

std::unique_ptr<N4ContentItem> readSampleMap(N4File& file, const std::string& path, Store* store, bool registerItem);
std::unique_ptr<N4ContentItem> readTuning(N4File& file, const std::string& path);
std::unique_ptr<N4ContentItem> readRaw(N4File& file, const std::string& path);

}  // namespace Zov::N4::content
