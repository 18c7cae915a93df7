#include "engine/content/Sample.h"

#include <cstdlib>
#include <cstring>

#include "framework/text.h"

namespace Zov::N4 {
namespace {

constexpr int guardFrames = 4;  // what interpolation may read behind the data

std::size_t frameBytes(Sample::Format format, int channels) {
    return static_cast<std::size_t>(format / 8) * channels;
}

}  // namespace

Sample::Buffer Sample::allocate(Format format, int channels, std::int64_t frames) {
    const std::size_t bytes = frames * frameBytes(format, channels), guard = guardFrames * frameBytes(format, channels);
    // Not cleared as a whole: reading the file touches every page anyway.
    Buffer data(std::malloc(bytes + guard), std::free);
    if (data) std::memset(static_cast<char*>(data.get()) + bytes, 0, guard);
    return data;
}

Sample::Sample(std::string path, Buffer data, Format format, int channels, int frames, float rate)
    : N4ContentItem(content::Kind::sample, std::move(path)),
      format(format),
      channels(channels),
      frames(frames),
      rate(rate),
      buffer_(std::move(data)),
      zone_{this} {
    data_ = buffer_.get();
    size_ = frames * frameBytes(format, channels);
}

Sample::~Sample() {
    for (Metadata* entry = metadata_; entry;) delete std::exchange(entry, entry->next);
}

void Sample::setPitch(int rootKey, float fineTune) {
    zone_.rootKey = rootKey;
    zone_.fineTune = fineTune;
}

void Sample::setLoop(std::int64_t start, std::int64_t end) {
    const bool valid = 0 <= start && start < end && end <= frames;
    loopEnd = valid ? static_cast<std::int32_t>(end) : 0;
    loopLength = valid ? static_cast<std::int32_t>(end - start) : 0;
    if (!valid || end != frames) return;
    // What follows the last frame is the loop's start, also for whoever interpolates.
    const std::size_t bytes = frameBytes(format, channels);
    auto* const data = static_cast<char*>(buffer_.get());
    for (int i = 0; i < guardFrames; ++i)
        std::memcpy(data + size_ + i * bytes, data + (start + i % loopLength) * bytes, bytes);
}

std::string Sample::describe() const {
    std::string text = formatNumber("%d bit, ", bits) + formatNumber("%d channel, ", channels) +
                       formatNumber("%d Hz, ", rate) + formatNumber("%.1f sec ", frames / rate) +
                       formatNumber("(%d frames)", frames);
    if (tempo > 0) text += formatNumber(", %.1f bpm", tempo);
    return text;
}

Sample::Metadata* Sample::find(std::int32_t tag) const {
    Metadata* entry = metadata_.load(std::memory_order_acquire);
    while (entry && entry->tag != tag) entry = entry->next;
    return entry;
}

Sample::Metadata* Sample::attach(std::unique_ptr<Metadata> made) {
    made->next = metadata_.load(std::memory_order_acquire);
    do {
        for (Metadata* entry = made->next; entry; entry = entry->next)
            if (entry->tag == made->tag) return entry;
    } while (!metadata_.compare_exchange_weak(made->next, made.get(), std::memory_order_acq_rel));
    return made.release();
}

void sumSampleBlocks(const Sample& sample, int first, int frames, float* out) {
    const int channels = sample.channels;
    const auto sum = [&](const auto* value, float scale) {
        value += std::int64_t{first} * channels;
        if (channels == 2) {  // nearly always, and several times as fast
            for (int i = 0; i < frames; ++i) out[i] = scale * (value[2 * i] + value[2 * i + 1]);
            return;
        }
        for (int i = 0; i < frames; ++i) {
            float total = 0;
            for (int channel = 0; channel < channels; ++channel) total += *value++;
            out[i] = total * scale;
        }
    };
    if (sample.floats())
        sum(sample.floats(), 1);
    else
        sum(sample.ints(), 1 / 32768.f);
}

}  // namespace Zov::N4
