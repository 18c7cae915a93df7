// Writes the sample data of a 24-bit WAV file. The header before it is the caller's.
#pragma once

#include <cstdint>
#include <memory>

#include "framework/N4File.h"

namespace Zov::N4 {

class WavWriter {
public:
    explicit WavWriter(std::unique_ptr<N4File> file = nullptr) : file_(std::move(file)) {}
    ~WavWriter() { finish(); }

    // The whole data chunk at once, with noise of one step added against quantisation. False when there is no file or
    // it is full.
    bool writeFrames24(const float* samples, std::int64_t count);
    // Writes the size into the file's first chunk and closes the file.
    bool finish();

    N4File* file() const { return file_.get(); }

private:
    std::unique_ptr<N4File> file_;
};

}  // namespace Zov::N4
