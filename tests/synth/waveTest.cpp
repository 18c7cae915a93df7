#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <numbers>

#include "engine/content/Sample.h"
#include "synth/WaveReader.h"

namespace {

using namespace Zov::Spectral;

// A tone of ten partials whose third grows while the rest stays.
std::shared_ptr<const WaveSpectrum> analyseTone(float fundamental, int frames, float loudness = 0.2f) {
    auto data = Zov::N4::Sample::allocate(Zov::N4::Sample::Float32, 1, frames);
    auto* samples = static_cast<float*>(data.get());
    for (int i = 0; i < frames; ++i) {
        const double time = i / 44100.0;
        double sum = 0;
        for (int n = 1; n <= 10; ++n) {
            const double level = n == 3 ? static_cast<double>(i) / frames : 1.0 / n;
            sum += level * std::sin(2 * std::numbers::pi * fundamental * n * time);
        }
        samples[i] = static_cast<float>(loudness * sum);
    }
    const Zov::N4::Sample sample("tone", std::move(data), Zov::N4::Sample::Float32, 1, frames, 44100);
    return analyseWave(sample);
}

TEST(Wave, KeepsPitchAndLevelsOfTheFile) {
    const auto wave = analyseTone(220, 88200);
    ASSERT_TRUE(wave);
    EXPECT_NEAR(wave->fundamental, 220, 1);
    EXPECT_EQ(wave->frames, 44);

    const WaveFiles files = {wave};
    WaveReader reader;
    reader.files = &files;
    float levels[32];
    reader.frame[0] = 20;
    reader.read(0, 0, 1, 32, levels);
    EXPECT_NEAR(levels[1] / levels[0], 0.5f, 0.03f);
    EXPECT_NEAR(levels[9] / levels[0], 0.1f, 0.01f);
    EXPECT_LT(levels[20], 0.001f * levels[0]);
    const float early = levels[2];
    reader.frame[0] = 40;
    reader.read(0, 0, 1, 32, levels);
    EXPECT_NEAR(levels[2] / early, 2, 0.1f);

    // Read an octave lower, the sixth partial gets what belongs to the third.
    float shifted[32];
    reader.read(0, 0, 0.5f, 32, shifted);
    EXPECT_NEAR(shifted[5], levels[2], 1e-4f);
}

TEST(Wave, TravelsRoundItsPart) {
    const WaveFiles files = {analyseTone(220, 88200)};
    WaveReader reader;
    reader.files = &files;
    float lowest = 1000, highest = 0;
    for (int i = 0; i < 500; ++i) {
        reader.travel(0, i < 250 ? 0.01f : -0.01f, 0.75f, 0.25f);
        lowest = std::min(lowest, reader.frame[0]);
        highest = std::max(highest, reader.frame[0]);
    }
    EXPECT_NEAR(lowest, 11, 0.5f);
    EXPECT_NEAR(highest, 33, 0.5f);
}

TEST(Wave, RefusesWhatCannotBeHeard) {
    EXPECT_FALSE(analyseTone(220, 44100, 0));
    EXPECT_TRUE(analyseTone(220, 100));  // shorter than one window
    EXPECT_FALSE(loadWave("/no/such/file.wav"));
    const std::string path = std::filesystem::temp_directory_path() / "not-a-wave.wav";
    std::FILE* file = std::fopen(path.c_str(), "w");
    ASSERT_TRUE(file);
    std::fputs("RIFF and nothing more", file);
    std::fclose(file);
    EXPECT_FALSE(loadWave(path));
    std::filesystem::remove(path);
}

}  // namespace
