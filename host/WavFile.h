// Writes sound to a WAV file with 24 bits a sample.
#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <vector>

class WavFile {
public:
    // All throw a std::runtime_error when the file can't be written.
    WavFile(const std::filesystem::path& path, int channels, int sampleRate);
    void write(const float* const* channels, int frames);  // -1..1; louder is cut off
    void close();                                          // a file that isn't closed has no length

private:
    void writeHeader();
    void check();

    std::filesystem::path path_;
    std::ofstream file_;
    std::uint32_t channels_, sampleRate_, dataBytes_ = 0;
    std::vector<char> buffer_;
};
