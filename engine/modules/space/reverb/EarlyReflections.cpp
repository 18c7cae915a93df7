#include "engine/modules/space/reverb/EarlyReflections.h"

#include <algorithm>

namespace Zov::N4 {

void EarlyReflections::prepare(float sampleRate) {
    sampleRate_ = std::max(sampleRate, 32000.0f);
    for (Line& line : lines_) line.ring.resize(static_cast<int>(0.5f * sampleRate_));
    fade_.prepare(sampleRate_);
}

void EarlyReflections::clear() {
    for (Line& line : lines_) line.ring.clear();
}

void EarlyReflections::set(const Settings& settings) {
    if (settings != settings_) fade_.request();
    settings_ = settings;
}

void EarlyReflections::applySettings() {
    fade_.markTaken();
    const auto delay = [this](float share) { return static_cast<int>(sampleRate_ * 0.249f * share); };
    const int preDelay = delay(settings_.preDelay);
    const float length = 0.99f * settings_.length + 0.01f;
    hasReflections_ = settings_.room >= 1 && settings_.room <= std::ssize(rooms_);
    for (std::size_t channel = 0; channel < lines_.size(); ++channel) {
        Line& line = lines_[channel];
        line.tail = preDelay + delay(settings_.reverbDelay);
        const Reflections echoes = hasReflections_ ? rooms_[settings_.room - 1][channel] : Reflections{};
        for (int i = 0; i < Reflections::count; ++i)
            line.taps[i] = preDelay + static_cast<int>(sampleRate_ * echoes.seconds[i] * length);
        line.gains = echoes.gains;
    }
}

int EarlyReflections::longestPath() const {
    int longest = 0;
    for (const Line& line : lines_) longest = std::max({longest, line.tail, std::ranges::max(line.taps)});
    return longest;
}

void EarlyReflections::process(float* const* channels, float* const* reflections, int frames) {
    for (std::size_t channel = 0; channel < lines_.size(); ++channel) {
        Line& line = lines_[channel];
        for (int i = 0; i < frames; ++i) {
            line.ring.push(channels[channel][i]);
            channels[channel][i] = line.ring[line.tail];
            if (!hasReflections_) continue;
            float sum = 0;
#pragma GCC unroll 8
            for (int tap = 0; tap < Reflections::count; ++tap) sum += line.gains[tap] * line.ring[line.taps[tap]];
            reflections[channel][i] = sum;
        }
    }
    for (int i = 0; i < frames && fade_.isFading(); ++i) {
        const float gain = fade_.nextGain();
        for (std::size_t channel = 0; channel < lines_.size(); ++channel) {
            channels[channel][i] *= gain;
            if (hasReflections_) reflections[channel][i] *= gain;
        }
    }
    if (fade_.endBlock()) applySettings();
}

}  // namespace Zov::N4
