#include "engine/content/SampleREX.h"

#include <gtest/gtest.h>

#include "engine/content/BeatAnalysis.h"
#include "tests/engine/content/contentFiles.h"

using namespace Zov::N4;

TEST(SampleREX, ReadsLoopsThroughTheLibrary) {
    writeContent("loop.rx2", "loop 2 8000 4" + std::string(200, ' '));
    content::Store store;
    EXPECT_FALSE(content::load(&store, "loop.rx2", true)) << "without the library it counts as missing";

    const std::string folder = content::sharedFolder("bin");
    std::filesystem::create_directories(folder);
    std::filesystem::copy(REX_STUB, folder + "REX Shared ZOV Library.so");
    const auto item = content::load(&store, "loop.rx2", true);
    ASSERT_TRUE(item && item->sample());
    Sample& loop = *item->sample();
    EXPECT_EQ(loop.describe(), "16 bit, 2 channel, 44100 Hz, 0.2 sec (8000 frames), 120.0 bpm");
    EXPECT_EQ(loop.floats()[300], 300 / 65536.f);
    ASSERT_TRUE(loop.find(BeatAnalysis::tag));
    EXPECT_EQ(loop.analysis<BeatAnalysis>().positions, (std::vector<float>{0, 1, 2, 3, 4}));
    EXPECT_EQ(loop.analysis<BeatAnalysis>().slices[3].onset, 6000);

    // Importers give the library back once too often when the loop was there already.
    for (int i = 0; i < 3; ++i) SampleREX::unloadLibrary();
    for (const char* refused : {"other", "loop 3 8000 4", "loop 1 0 1", "loop 1 2000000000 4", "loop 2 800 0"}) {
        writeContent("refused.rex", refused + std::string(200, ' '));
        const auto bad = content::load(&store, "refused.rex", true);
        ASSERT_TRUE(bad) << refused;
        EXPECT_FALSE(bad->loaded()) << refused;
    }
}
