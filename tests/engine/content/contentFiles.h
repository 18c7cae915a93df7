// Files in the shared content folder of this test program.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>

#include "engine/content/readers.h"

inline std::string writeContent(const std::string& name, const std::string& bytes) {
    const std::filesystem::path path = Zov::N4::content::absolutePath(name);
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    return path;
}

// Makes a file or folder from elsewhere appear under this name.
inline void linkContent(const std::string& name, const std::string& original) {
    const std::filesystem::path path = Zov::N4::content::absolutePath(name);
    std::filesystem::create_directories(path.parent_path());
    if (!std::filesystem::exists(path)) std::filesystem::create_symlink(original, path);
}
