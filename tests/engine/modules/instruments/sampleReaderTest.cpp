#include "engine/modules/instruments/players/SampleReader.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

using namespace Zov::N4;

namespace {

std::unique_ptr<Sample> makeSample(Sample::Format format, int channels, int frames) {
    auto data = Sample::allocate(format, channels, frames);
    std::minstd_rand random(1);
    for (int i = 0; i < frames * channels; ++i) {
        const int value = static_cast<int>(random() % 65536) - 32768;
        if (format == Sample::Float32)
            static_cast<float*>(data.get())[i] = static_cast<float>(value) / 32768;
        else
            static_cast<std::int16_t*>(data.get())[i] = static_cast<std::int16_t>(value);
    }
    return std::make_unique<Sample>("noise", std::move(data), format, channels, frames, 44100.f);
}

// The same reading in plain steps: every head is looked at after every move.
struct PlainReader {
    const Sample& sample;
    int end, loop;
    double heads[4];
    float gains[4];
    bool backwards[2];
    float phase = -0.5f, increment = 0, window[4] = {0.5f, 1.5f, 0, -2};
    bool ended = false;

    float valueAt(double frame, int channel) const {
        const int i = static_cast<int>(std::floor(frame)) * sample.channels + channel;
        const auto share = static_cast<float>(frame - std::floor(frame));
        if (sample.floats()) {
            const float a = sample.floats()[i], b = sample.floats()[i + sample.channels];
            return a + share * (b - a);
        }
        const auto a = static_cast<float>(sample.ints()[i]), b = static_cast<float>(sample.ints()[i + sample.channels]);
        return a + share * (b - a);
    }
    bool move(int head, double step) {
        const bool back = backwards[head / 2];
        heads[head] += back ? -step : step;
        while (back ? heads[head] <= 0 : heads[head] >= end - 1) {
            if (loop == 0) return false;
            heads[head] += back ? loop : -loop;
        }
        return true;
    }
    int render(float* left, float* right, int frames, float rate) {
        const float scale = sample.floats() ? 0.5f : 0x1p-16f, advance = increment * rate;
        const bool four = gains[1] != 0 || gains[3] != 0, fades = four || increment != 0;
        if (fades && phase < -0.5f - advance) phase = -0.5f - advance;
        for (int done = 0; done < frames; ++done) {
            float in = 0, out = scale;
            if (fades) {
                phase += advance;
                if (phase >= 0.5f) {
                    heads[0] = heads[2], heads[1] = heads[3], gains[0] = gains[2], gains[1] = gains[3];
                    backwards[0] = backwards[1];
                    phase -= advance + 1;
                    return done;
                }
                const float even = scale * window[2] * (phase * phase) + scale * window[0];
                const float odd = phase * (scale * window[3] * (phase * phase) + scale * window[1]);
                in = even + odd, out = even - odd;
            }
            float sums[2] = {};
            for (int head = 0; head < 4; ++head) {
                if (head == 2 && !fades) break;
                if (head % 2 == 1 && !four) continue;
                float values[2] = {};
                for (int tap = 0; tap < 2; ++tap) {
                    if (!move(head, rate / 2.0)) {
                        ended = true;
                        return done;
                    }
                    for (int channel = 0; channel < std::min(sample.channels, 2); ++channel)
                        values[channel] += valueAt(heads[head], channel);
                }
                for (int channel = 0; channel < 2; ++channel)
                    sums[channel] += values[channel] * (gains[head] * (head < 2 ? out : in));
            }
            left[done] = sums[0];
            if (sample.channels == 2) right[done] = sums[1];
        }
        return frames;
    }
};

}  // namespace

TEST(SampleReader, ReadsAsThePlainLoopDoes) {
    constexpr int frames = 3000;
    for (const auto format : {Sample::Float32, Sample::Int16})
        for (const int channels : {1, 2, 3})
            for (const int loop : {0, 100, 1500})
                for (const bool backwards : {false, true})
                    for (const int heads : {1, 2, 4}) {
                        SCOPED_TRACE(std::to_string(format) + " bit, channels " + std::to_string(channels) + ", loop " +
                                     std::to_string(loop) + (backwards ? ", backwards" : "") + ", heads " +
                                     std::to_string(heads));
                        const auto sample = makeSample(format, channels, frames);
                        SampleReader reader;
                        reader.setSource(*sample, 0, frames, loop);
                        reader.setEqualGainWindow();
                        PlainReader plain{*sample, frames, loop, {}, {}, {false, backwards}};
                        const float gains[] = {1, heads == 4 ? 0.25f : 0, 0.5f, heads == 4 ? 0.75f : 0};
                        const double starts[] = {1000.25, 1500, 2000.5, 2500};
                        for (int head = 0; head < 4; ++head) {
                            reader.place(static_cast<SampleReader::HeadName>(head), plain.heads[head] = starts[head]);
                            reader.heads[head].gain = plain.gains[head] = gains[head];
                        }
                        reader.backwardsB = backwards;
                        reader.crossfadeIncrement = plain.increment = heads == 1 ? 0 : 0x1p-9f;

                        float left[2][512] = {}, right[2][512] = {};
                        for (const float rate : {1.f, 0.375f, 2.5f, 1.25f, 7.f, 0.75f, 1.f, 300.f}) {
                            const int count = reader.render(left[0], right[0], 512, rate);
                            ASSERT_EQ(count, plain.render(left[1], right[1], 512, rate)) << rate;
                            ASSERT_EQ(reader.ended, plain.ended) << rate;
                            for (int i = 0; i < count; ++i) {
                                ASSERT_EQ(left[0][i], left[1][i]) << rate << ", frame " << i;
                                ASSERT_EQ(right[0][i], right[1][i]) << rate << ", frame " << i;
                            }
                            if (reader.ended) break;
                        }
                    }
}

TEST(SampleReader, SurvivesAnyRateAndPlace) {
    const auto sample = makeSample(Sample::Float32, 2, 50);
    float left[512], right[512];
    for (const float rate : {0.f, -1.f, NAN, INFINITY, 1e30f, 4096.f})
        for (const int loop : {0, 1, 50})
            for (const double place : {0.0, 25.0, 49.0, 1e12}) {
                SampleReader reader;
                reader.setSource(*sample, 0, 50, loop);
                for (auto& head : reader.heads) head.gain = 1;
                for (int head = 0; head < 4; ++head) reader.place(static_cast<SampleReader::HeadName>(head), place);
                reader.crossfadeIncrement = 1;
                for (int i = 0; i < 10; ++i) EXPECT_LE(reader.render(left, right, 512, rate), 512);
            }
}
