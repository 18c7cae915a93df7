// Audio in memory with what its file tells about it and the analyses made of it.
#pragma once

#include <array>

#include "engine/content/content.h"

class N4File;

namespace Zov::N4 {

class Sample final : public N4ContentItem {
public:
    // An analysis of the sample. Once attached it stays as long as the sample and isn't changed any more.
    struct Metadata {
        explicit Metadata(std::int32_t tag) : tag(tag) {}
        virtual ~Metadata() = default;
        const std::int32_t tag;
        Metadata* next = nullptr;
    };

    enum Format : std::int32_t { Float32 = 32, Int16 = 16 };

    // Takes the audio over: frames * channels values of the format. Four more frames follow, which are zero, or the
    // start of a loop that ends with the data. Everything else is filled in by the reader and constant once others see
    // the sample.
    using Buffer = std::unique_ptr<void, void (*)(void*)>;
    Sample(std::string path, Buffer data, Format format, int channels, int frames, float rate);
    ~Sample() override;

    // Null when there is no memory for it.
    static Buffer allocate(Format format, int channels, std::int64_t frames);

    const Zone* lookup(int, int) const override { return &zone_; }
    Sample* sample() override { return this; }

    const float* floats() const { return format == Float32 ? static_cast<const float*>(data()) : nullptr; }
    const std::int16_t* ints() const { return format == Int16 ? static_cast<const std::int16_t*>(data()) : nullptr; }

    const Format format;
    const std::int32_t channels;                   // 1..32, interleaved
    const std::int32_t frames;                     // at least 1; frames * channels fits an int32
    const float rate;                              // Hz
    std::int32_t bits = 0;                         // of a value in the file
    float tempo = 0;                               // beats per minute, 0: none told
    std::int32_t loopEnd = 0;                      // exclusive; 0: end of the data
    std::int32_t loopLength = 0;                   // 0: no loop
    int rootKey() const { return zone_.rootKey; }  // 0: none told
    float fineTune() const { return zone_.fineTune; }
    void setPitch(int rootKey, float fineTune);
    void setLoop(std::int64_t start, std::int64_t end);  // no loop unless 0 <= start < end <= frames

    // "16 bit, 2 channel, 44100 Hz, 3.2 sec (141120 frames), 120.0 bpm"
    std::string describe() const;

    Metadata* find(std::int32_t tag) const;  // any thread, also the audio thread
    // Answers the analysis that stands under this tag afterwards: another thread may have been first.
    Metadata* attach(std::unique_ptr<Metadata> made);

    // The analysis of this kind, made now if it isn't there yet. Not on the audio thread.
    template <typename Analysis>
    const Analysis& analysis() {
        Metadata* found = find(Analysis::tag);
        if (!found) found = attach(std::make_unique<Analysis>(*this));
        return static_cast<const Analysis&>(*found);
    }

private:
    Buffer buffer_;
    Zone zone_;
    std::atomic<Metadata*> metadata_{nullptr};
};

// A stretch of the sample as one channel: each value is the sum of a frame's channels.
void sumSampleBlocks(const Sample& sample, int first, int frames, float* out);

// Decodes WAV, RF64, Wave64, AIFF, AIFC and CAF, recognised by their content. At most maxSeconds are kept.
// Null when the file isn't one of these or its coding isn't plain integer or float.
std::unique_ptr<Sample> readAudioFile(N4File& file, const std::string& path, double maxSeconds = 1e9);

// The same audio at another rate, as floats: band-limited, good for analysis and playing. Loop and tuning follow.
std::unique_ptr<Sample> resample(const Sample& sample, float rate);

}  // namespace Zov::N4
