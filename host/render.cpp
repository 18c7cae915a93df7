#include "host/render.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double longestTail = 20, silenceBeforeEnd = 0.5;  // s
constexpr float silence = 3e-5f;                            // -90 dB

float peak(const std::vector<std::vector<float>>& channels, int frames) {
    float highest = 0;
    for (const auto& channel : channels)
        for (int i = 0; i < frames; ++i) highest = std::max(highest, std::abs(channel[i]));
    return highest;
}

}  // namespace

void renderSong(Instance& instance, const Song& song, const RenderOptions& options) {
    const double rate = instance.sampleRate();
    const bool openEnd = options.seconds <= 0;
    const auto end = openEnd ? song.length + std::llround(longestTail * rate) : std::llround(options.seconds * rate);
    const auto tickFrames = std::llround(rate / 20);  // idle work goes by the song's time, not by the clock's

    std::vector<std::vector<float>> channels(instance.channelCount(), std::vector<float>(options.block));
    std::vector<float*> pointers;
    for (auto& channel : channels) pointers.push_back(channel.data());

    instance.play(song);
    std::int64_t position = 0, nextTick = 0, silentFrom = 0;
    while (position < end && !(openEnd && position > std::max(silentFrom, song.length) + silenceBeforeEnd * rate)) {
        for (; nextTick <= position; nextTick += tickFrames) {
            instance.module().fireTimers(1);
            instance.idle();
        }
        const int frames = static_cast<int>(std::min<std::int64_t>(options.block, end - position));
        instance.render(pointers.data(), frames);
        position += frames;
        if (peak(channels, frames) > silence) silentFrom = position;
        if (options.write) options.write(pointers.data(), frames);
        if (options.progress)
            options.progress(std::min(1.0, static_cast<double>(position) / (openEnd ? song.length + 1 : end)));
    }
}
