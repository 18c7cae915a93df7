#include "engine/modules/instruments/players/LoopingSampleReader.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace Zov::N4;

namespace {

constexpr int frames = 50;

float valueOf(int frame, int channel) {
    return static_cast<float>((frame * 37 + channel * 11) % 64 - 30) / 64;
}

std::unique_ptr<Sample> makeSample(Sample::Format format, int channels) {
    auto data = Sample::allocate(format, channels, frames);
    for (int i = 0; i < frames * channels; ++i) {
        const float value = valueOf(i / channels, i % channels);
        if (format == Sample::Float32)
            static_cast<float*>(data.get())[i] = value;
        else
            static_cast<std::int16_t*>(data.get())[i] = static_cast<std::int16_t>(value * 32768);
    }
    return std::make_unique<Sample>("steps", std::move(data), format, channels, frames, 36000.f);
}

}  // namespace

TEST(LoopingSampleReader, FollowsTheLoopAtAnySpeed) {
    const struct {
        Sample::Format format;
        int channels, loopStart, loopEnd;
        float semitones;
        double rate;
    } cases[] = {
        {Sample::Float32, 1, 0, 0, 0, 0.75},    {Sample::Int16, 2, 0, 0, 24, 3},
        {Sample::Int16, 1, 10, 40, -12, 0.375}, {Sample::Float32, 2, 0, 50, 12, 1.5},
        {Sample::Int16, 3, 20, 25, 48, 12},     {Sample::Float32, 1, 7, 30, 1000, 4096},
    };
    for (const auto& c : cases) {
        const auto sample = makeSample(c.format, c.channels);
        sample->setLoop(c.loopStart, c.loopEnd);
        const auto at = [&](int frame, int channel) {
            if (c.loopEnd && frame >= c.loopEnd) frame = c.loopStart + (frame - c.loopEnd) % (c.loopEnd - c.loopStart);
            return valueOf(std::max(frame, 0), c.channels == 2 ? channel : 0);
        };
        LoopingSampleReader reader;
        reader.start(*sample, c.semitones, 48000);
        for (int i = 1; i < 300; ++i) {
            const int frame = static_cast<int>(i * c.rate);
            const double share = i * c.rate - frame;
            const bool over = !c.loopEnd && frame >= frames;
            const auto [left, right] = reader.next();
            ASSERT_EQ(reader.stopped(), over) << c.rate << " " << i;
            ASSERT_NEAR(left, over ? 0 : std::lerp(at(frame - 1, 0), at(frame, 0), share), 1e-6) << c.rate << " " << i;
            ASSERT_NEAR(right, over ? 0 : std::lerp(at(frame - 1, 1), at(frame, 1), share), 1e-6) << c.rate << " " << i;
        }
    }
}
