#include "host/WavFile.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace {

constexpr int bytesPerSample = 3;

void append(std::vector<char>& bytes, std::uint32_t value, int length) {
    for (int i = 0; i < length; ++i) bytes.push_back(static_cast<char>(value >> (8 * i)));
}

}  // namespace

WavFile::WavFile(const std::filesystem::path& path, int channels, int sampleRate)
    : path_(path), file_(path, "RIFF"), channels_(channels), sampleRate_(sampleRate) {
    writeHeader();
}

void WavFile::writeHeader() {
    const std::uint32_t frameBytes = bytesPerSample * channels_;
    buffer_.assign({'R', 'I', 'F', 'F'});
    append(buffer_, 36 + dataBytes_, 4);
    for (const char c : {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '}) buffer_.push_back(c);
    append(buffer_, 16, 4);
    append(buffer_, 1, 2);  // whole numbers
    append(buffer_, channels_, 2);
    append(buffer_, sampleRate_, 4);
    append(buffer_, sampleRate_ * frameBytes, 4);
    append(buffer_, frameBytes, 2);
    append(buffer_, 8 * bytesPerSample, 2);
    for (const char c : {'d', 'a', 't', 'a'}) buffer_.push_back(c);
    append(buffer_, dataBytes_, 4);
    file_.write(buffer_.data(), buffer_.size());
}

void WavFile::write(const float* const* channels, int frames) {
    buffer_.clear();
    for (int i = 0; i < frames; ++i)
        for (std::uint32_t c = 0; c < channels_; ++c) {
            const float sample = std::clamp(channels[c][i], -1.0f, 1.0f);
            append(buffer_, static_cast<std::uint32_t>(std::lrint(sample * 8388607.0f)), bytesPerSample);
        }
    if (buffer_.size() > mostBytes - dataBytes_) {
        close();
        throw std::runtime_error(path_.string() + " ends early: a WAV file holds no more than 4 GB.");
    }
    file_.write(buffer_.data(), buffer_.size());
    dataBytes_ += static_cast<std::uint32_t>(buffer_.size());
}

void WavFile::close() {
    if (dataBytes_ % 2) file_.write("", 1);
    file_.rewind();
    writeHeader();
    file_.keep();
}
