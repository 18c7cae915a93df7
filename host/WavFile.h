// Writes sound to a WAV file with 24 bits a sample.
#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

#include "host/NewFile.h"

class WavFile {
public:
    // All throw a std::runtime_error when the file can't be written.
    WavFile(const std::filesystem::path& path, int channels, int sampleRate);
    void write(const float* const* channels, int frames);  // -1..1; louder is cut off
    void close();                                          // a file that isn't closed never appears

    // Of sound, as far as the header can count. write() closes the file before it holds more, and throws.
    std::uint32_t mostBytes = UINT32_MAX - 37;

private:
    void writeHeader();

    std::filesystem::path path_;
    NewFile file_;
    std::uint32_t channels_, sampleRate_, dataBytes_ = 0;
    std::vector<char> buffer_;
};
