#include "engine/content/WavWriter.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/content/Sample.h"
#include "tests/engine/content/makeAudio.h"

using namespace Zov::N4;

TEST(WavWriter, WritesWhatTheReaderReads) {
    // The header and tempo of a recording, written by whoever records.
    std::string bytes = makeAudio({Container::Wav, 24, false, 1, 48000, 0}, {}).substr(0, 36);
    WavWriter writer(std::make_unique<MemoryFile>(bytes));
    writer.file()->seek(36);
    const float values[] = {0, 0.5f, -0.5f, 1, -1, 7, -7, NAN, 1e-7f};
    ASSERT_TRUE(writer.writeFrames24(values, 9));
    const std::string tempo = tempoChunk(133, 5);
    writer.file()->write(("acid" + little<std::uint32_t>(24) + tempo).data(), 32);
    EXPECT_TRUE(writer.finish());
    EXPECT_EQ(bytes.size(), 36u + 8 + 28 + 32);
    EXPECT_EQ(bytes.substr(4, 4), little(static_cast<std::uint32_t>(bytes.size() - 8)));

    MemoryFile file(bytes);
    const auto sample = readAudioFile(file, "recording");
    ASSERT_TRUE(sample);
    ASSERT_EQ(sample->frames, 9);
    EXPECT_EQ(sample->tempo, 133);
    const float expected[] = {0, 0.5f, -0.5f, 1, -1, 1, -1, 0, 0};
    for (int i = 0; i < 9; ++i) EXPECT_NEAR(sample->floats()[i], expected[i], 2.5 / 8388608) << i;

    EXPECT_FALSE(WavWriter().writeFrames24(values, 9));
    EXPECT_FALSE(WavWriter().finish());
}
