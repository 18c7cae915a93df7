// Reading whole files, with complaints that a person understands.
#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <span>
#include <stdexcept>
#include <vector>

using Bytes = std::span<const std::uint8_t>;

// What parse(bytes) makes of the file. It throws a std::runtime_error such as "is damaged", which goes on to the caller
// as a sentence that begins with the path.
template <typename Parse>
auto readFile(const std::filesystem::path& path, Parse parse) {
    std::ifstream file(path, std::ios::binary);
    if (!file || std::filesystem::is_directory(path)) throw std::runtime_error(path.string() + " can't be opened.");
    const std::vector<std::uint8_t> bytes{std::istreambuf_iterator<char>(file), {}};
    try {
        return parse(Bytes(bytes));
    } catch (const std::runtime_error& error) {
        throw std::runtime_error(path.string() + " " + error.what() + ".");
    }
}
