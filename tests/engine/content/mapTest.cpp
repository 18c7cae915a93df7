// Sample maps and tunings.
#include <gtest/gtest.h>

#include "tests/engine/content/contentFiles.h"
#include "tests/engine/content/makeAudio.h"

using namespace Zov::N4;

namespace {

content::Ref<N4ContentItem> loadText(content::Store* store, const std::string& name, const std::string& text) {
    writeContent(name, text);
    return content::load(store, name.c_str(), true);
}

std::string zoneAt(const N4ContentItem& map, int key, int velocity) {
    const Zone* zone = map.lookup(key, velocity);
    if (!zone) return "none";
    char text[200];
    std::snprintf(text, sizeof text, "%s root %d tune %.2f gain %.2f", zone->sample->path(), zone->rootKey,
                  zone->fineTune, zone->gain);
    return text;
}

std::vector<float> deviationsOf(const N4ContentItem& item) {
    const auto* record = static_cast<const TuningRecord*>(item.data());
    return {record->deviations(), record->deviations() + record->steps + 1};
}

}  // namespace

TEST(SampleMap, FindsZonesByKeyAndVelocity) {
    const auto silence = [](int, int) { return 0.0; };
    writeContent("piano/Low Notes.wav", makeAudio({}, silence));
    writeContent("piano/high.wav", makeAudio({}, silence));
    writeContent("drum.wav", makeAudio({}, silence, {{"smpl", samplerChunk(40, 0, 0, 10)}}));
    content::Store store;
    const auto map = loadText(&store, "piano/piano.sfz",
                              "// two layers <region> sample=no.wav\r\n"
                              "<group> volume=-6 lovel=0 hivel=99 tune=25 loop_mode=one_shot\r\n"
                              "<region> sample=Low Notes.wav lokey=0 hikey=b3 pitch_keycenter=a2\r\n"
                              "<region> lokey=c4 hikey=127 sample=high.wav  transpose=-12 // remark\r\n"
                              "<group>\n<region>sample=..\\drum.wav<region> key=c#-1 lovel=100 sample=missing.wav\n"
                              "<control> default_path=x\n<region> key=50 sample=piano.sfz");
    ASSERT_TRUE(map->loaded());
    EXPECT_EQ(zoneAt(*map, 0, 0), "piano/Low Notes.wav root 45 tune 0.25 gain 0.50");
    EXPECT_EQ(zoneAt(*map, 59, 99), "piano/Low Notes.wav root 45 tune 0.25 gain 0.50");
    EXPECT_EQ(zoneAt(*map, 60, 1), "piano/high.wav root 60 tune -11.75 gain 0.50");
    EXPECT_EQ(zoneAt(*map, 60, 100), "piano/../drum.wav root 60 tune 0.00 gain 1.00");

    // A missing sample silences its own keys, a file without any sample is of no use, and no map holds another.
    const auto partly = loadText(&store, "partly.sfz", "<region> sample=none.wav key=60 <region> sample=drum.wav");
    EXPECT_EQ(zoneAt(*partly, 60, 1), "none");
    EXPECT_EQ(zoneAt(*partly, 61, 1), "drum.wav root 60 tune 0.00 gain 1.00");
    EXPECT_FALSE(loadText(&store, "lost.sfz", "<region> sample=none.wav")->loaded());
    EXPECT_FALSE(loadText(&store, "circle.sfz", "<region> sample=circle.sfz <region> sample=partly.sfz")->loaded());
    EXPECT_FALSE(loadText(&store, "program.fxp", "<region> sample=drum.wav")->loaded());

    // A sample alone plays every key, with what its file tells.
    EXPECT_EQ(zoneAt(*content::load(&store, "drum.wav", true), 3, 127), "drum.wav root 40 tune 0.00 gain 1.00");
}

TEST(Tuning, ReadsScalaFiles) {
    const auto scale = loadText(nullptr, "just.scl",
                                "! just.scl\r\n!\r\nA just scale\r\n 3\r\n!\r\n 5/4 third\r\n 701.955 cents\r\n2\r\n");
    ASSERT_TRUE(scale->loaded());
    const auto deviations = deviationsOf(*scale);
    ASSERT_EQ(deviations.size(), 4u);
    const float expected[] = {0, 3.86314f - 1, 7.01955f - 2, 12 - 3};
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(deviations[i], expected[i], 1e-4);
    EXPECT_STREQ(static_cast<const TuningRecord*>(scale->data())->description(), "A just scale");

    for (const char* refused :
         {"", "name", "name\n2\n3/2", "name\n1\n3/0", "name\n1\n3/inf", "name\n1\n-3/-2", "name\n1\n-3/2", "name\n1\n0",
          "name\n5000\n", "name\n1\nx", "name\n1\n1e999.", "name\n-1\n"})
        EXPECT_FALSE(loadText(nullptr, "refused.scl", refused)->loaded()) << refused;
}

TEST(Tuning, ReadsNoteTables) {
    // Twelve notes, all others of which lie 20 cents high; the exact section counts.
    std::string text = "[Tuning]\nnote 1=5555\n[Exact Tuning]\n";
    for (int note = 0; note < 128; ++note)
        text += "note " + std::to_string(note) + "= " + std::to_string(100.0 * note + (note % 12 % 2 ? 20 : 0)) + "\n";
    const auto deviations = deviationsOf(*loadText(nullptr, "table.tun", text));
    ASSERT_EQ(deviations.size(), 3u) << "it repeats every two steps";
    EXPECT_NEAR(deviations[1], 0.2f, 1e-5);
    EXPECT_NEAR(deviations[2], 0, 1e-5);
    EXPECT_FALSE(loadText(nullptr, "empty.tun", "[Tuning]\n")->loaded());
}
