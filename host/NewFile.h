// A file that appears whole or not at all.
#pragma once

#include <filesystem>
#include <fstream>
#include <string_view>

// It is written beside its place, and only keep() puts it there. What stands there stays until then, and for good when
// it doesn't begin as files of this kind do: then it was named by mistake. Devices get it as it is written.
class NewFile {
public:
    // All throw a std::runtime_error when nothing can be written there.
    NewFile(const std::filesystem::path& place, std::string_view beginning);
    void write(const char* bytes, std::size_t length);
    void rewind();  // to write the beginning once more
    void keep();

    ~NewFile();
    NewFile(const NewFile&) = delete;
    NewFile& operator=(const NewFile&) = delete;

private:
    void check(bool written) const;

    const std::filesystem::path place_;
    std::filesystem::path written_;  // until it is kept
    std::ofstream file_;
};
