// The whole instrument in its host.
#include <QtCore/QDir>
#include <algorithm>
#include <cmath>

#include "framework/controls.h"
#include "host/render.h"
#include "kxQtGUI/makerFolders.h"
#include "plugin/zovTfx.h"
#include "tests/host/stress.h"
#include "tests/support/signals.h"
#include "tests/zovAAXWrapper/library/product.h"

namespace {

using Sound = std::vector<float>;  // the left channel

Song notes(std::initializer_list<TimedMidi> events) {
    Song song;
    song.events = events;
    song.tempos = {{0, 120, 4, 4}};
    return song;
}

const Song chord = notes({{0, {0x90, 57, 100}}, {0, {0x90, 61, 100}}, {0, {0x90, 64, 100}}});

Sound render(Instance& instance, const Song& song, double seconds, int block = 512) {
    Sound sound;
    RenderOptions options;
    options.block = block;
    options.seconds = seconds;
    options.write = [&](const float* const* channels, int frames) {
        sound.insert(sound.end(), channels[0], channels[0] + frames);
    };
    renderSong(instance, song, options);
    return sound;
}

std::vector<char> data(const std::vector<Chunk>& session, const char* id) {
    for (const Chunk& chunk : session)
        if (reinterpret_cast<const aax::ChunkRecord*>(chunk.data())->chunk ==
            static_cast<std::uint32_t>(fourCharCode(id)))
            return {chunk.begin() + sizeof(aax::ChunkRecord), chunk.end()};
    return {};
}

TEST_F(Product, SessionBringsTheSoundBack) {
    const auto first = start();
    first->parameters().GetParameter("MorphStateX")->SetNormalizedValue(0.3);
    render(*first, {}, 0.5);  // parameters glide
    const std::vector<Chunk> session = first->save();
    const Sound before = render(*first, chord, 2);
    EXPECT_GT(levelDb(before), -40);

    const auto second = start();
    second->restore(session);
    render(*second, {}, 0.5);
    EXPECT_EQ(data(second->save(), "Kxlm"), data(session, "Kxlm"));
    EXPECT_TRUE(soundAlike(before, render(*second, chord, 2), 44100));
}

TEST_F(Product, PlaysAtEveryRateAndInEveryBlock) {
    for (const float rate : {44100.0f, 48000.0f, 88200.0f, 96000.0f, 176400.0f, 192000.0f})
        for (const int block : {1, 63, 64, 512, 1537, 4096}) {
            if (block == 1 && rate > 48000) continue;  // takes long and is the same
            SCOPED_TRACE(testing::Message() << rate << " Hz, blocks of " << block);
            const auto instance = start(rate == 96000 ? "mono" : "Zelk", rate);
            const Sound sound = render(*instance, notes({{0, {0x90, 69, 100}}}), 0.5, block);
            EXPECT_TRUE(std::all_of(sound.begin(), sound.end(), [](float x) { return std::isfinite(x); }));
            EXPECT_GT(toneDb(sound, 440, rate), -40);
            EXPECT_LT(toneDb(sound, 466, rate), toneDb(sound, 440, rate) - 20);
        }
}

TEST_F(Product, EffectsWorkAtTheLowestRate) {
    for (const double modulation : {0.0, 0.5, 1.0}) {  // chorus and both phasers
        const auto instance = start("Zelk", 8000);
        for (const char* id :
             {"DistOn", "ModOn", "DelayOn", "ReverbOn", "DistHighCut", "DelayHighCut", "ReverbHighCut", "ModDepth"})
            instance->parameters().GetParameter(id)->SetNormalizedValue(1);
        instance->parameters().GetParameter("ModType")->SetNormalizedValue(modulation);
        const Sound sound = render(*instance, chord, 2);
        EXPECT_TRUE(std::all_of(sound.begin(), sound.end(), [](float x) { return std::isfinite(x); })) << modulation;
        EXPECT_GT(levelDb(std::span(sound).last(4000)), -40) << modulation;
    }
}

// Whatever the block, a note begins as long after its event as any other.
TEST_F(Product, NotesStartOnTheirFrame) {
    std::vector<std::int64_t> delays;
    for (const int block : {1, 63, 512, 1537, 4096})
        for (const int frame : {0, 1, 777, 4095}) {
            const Sound sound = render(*start(), notes({{frame, {0x90, 69, 127}}}), 0.2, block);
            const auto first = std::find_if(sound.begin(), sound.end(), [](float x) { return std::abs(x) > 1e-7f; });
            delays.push_back(first - sound.begin() - frame);
        }
    EXPECT_EQ(std::count(delays.begin(), delays.end(), delays[0]), static_cast<std::ptrdiff_t>(delays.size()))
        << testing::PrintToString(delays);
}

TEST_F(Product, ControllersMoveTheHostsParameters) {
    const auto instance = start();
    std::string gestures;
    instance->onGesture = [&](const std::string& id, aax::Controller::Gesture, double value) {
        gestures += id + " " + std::to_string(std::lround(value * 100)) + " ";
    };
    render(*instance, notes({{0, {0xB0, 7, 127}}, {4000, {0xB0, 7, 0}}}), 0.2);
    EXPECT_EQ(instance->parameters().GetParameter("MasterVolume")->GetNormalizedValue(), 0);
    EXPECT_EQ(gestures, "MasterVolume 100 MasterVolume 0 ");
}

TEST_F(Product, ProgramChangeLoadsAPreset) {
    const auto author = start();
    author->parameters().GetParameter("MorphStateX")->SetNormalizedValue(0.25);
    render(*author, {}, 0.1);
    zovTfxData preset;
    preset.controls = decodeControls(data(author->save(), "elck"));
    preset.chunks[fourCharCode("Kxlm")] = data(author->save(), "Kxlm");
    const QString folder = makerFolderPath(MakerFolder::Programs, "Zelk", "Presets");
    ASSERT_TRUE(QDir().mkpath(folder));
    ASSERT_TRUE(zovTfxWriter(fourCharCode("Zelk")).write(preset, folder + "/Quarter.tfx"));

    const auto instance = start();
    const aax::Parameter* morph = instance->parameters().GetParameter("MorphStateX");
    EXPECT_NE(std::lround(morph->GetNormalizedValue() * 100), 25);
    render(*instance, notes({{0, {0xC0, 0, 0}}}), 0.5);
    EXPECT_EQ(std::lround(morph->GetNormalizedValue() * 100), 25);
}

TEST_F(Product, ThreadsMeet) {
    stress(module, 5);
}

}  // namespace
