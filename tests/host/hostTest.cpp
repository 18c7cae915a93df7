#include <gtest/gtest.h>

#include <csignal>
#include <fstream>

#include "host/Instance.h"
#include "host/Session.h"
#include "host/WavFile.h"
#include "host/endSignals.h"
#include "host/render.h"
#include "platform/os/desktop.h"
#include "tests/host/stress.h"
#include "tests/support/TemporaryHome.h"
#include "tests/zovAAXWrapper/StandIn.h"
#include "zovAAXWrapper/describe.h"

using standIn::world;

namespace {

Bytes bytesOf(const std::string& text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

std::string chunk(const std::string& type, const std::string& data) {
    const auto length = static_cast<char>(data.size());
    return type + std::string{0, 0, 0, length} + data;
}

std::string error(const std::function<void()>& call) {
    try {
        call();
    } catch (const std::runtime_error& error) {
        return error.what();
    }
    return "";
}

TEST(Song, ReadsTempoAndNotesOfSeveralTracks) {
    const std::string header = chunk("MThd", {0, 1, 0, 2, 0, 96});
    const std::string tempos = chunk("MTrk", std::string("\x00\xFF\x51\x03\x07\xA1\x20"      // 120
                                                         "\x60\xFF\x51\x03\x0F\x42\x40"      // 60 after a quarter
                                                         "\x00\xFF\x58\x04\x03\x03\x18\x08"  // 3/8
                                                         "\x00\xFF\x2F\x00",
                                                         26));
    const std::string notes = chunk("MTrk", std::string("\x60\x91\x3C\x64"  // after a quarter
                                                        "\x60\x3C\x00"      // running status, a slow quarter later
                                                        "\x00\xF0\x02\x01\xF7"
                                                        "\x00\xC1\x05",
                                                        15));
    const Song song = parseMidiFile(bytesOf(header + tempos + notes), 1000);
    ASSERT_EQ(song.events.size(), 3u);
    EXPECT_EQ(song.events[0].sample, 500);
    EXPECT_EQ(song.events[1].sample, 1500);
    EXPECT_EQ(song.events[1].bytes, (std::array<std::uint8_t, 3>{0x91, 60, 0}));
    EXPECT_EQ(song.events[2].bytes, (std::array<std::uint8_t, 3>{0xC1, 5, 0}));
    EXPECT_EQ(song.length, 1500);
    ASSERT_EQ(song.tempos.size(), 2u);
    EXPECT_EQ(song.tempos[1].sample, 500);
    EXPECT_EQ(song.tempos[1].tempo, 60);
    EXPECT_EQ(song.tempos[1].denominator, 8);
}

TEST(Song, LiftsAPedalThatTheFileLeavesDown) {
    const std::string track = chunk("MTrk", std::string("\x00\xB2\x40\x7F\x60\x92\x3C\x00", 8));
    const Song song = parseMidiFile(bytesOf(chunk("MThd", {0, 0, 0, 1, 0, 96}) + track), 1000);
    EXPECT_EQ(song.events.back().bytes, (std::array<std::uint8_t, 3>{0xB2, 64, 0}));
    EXPECT_EQ(song.events.back().sample, 500);
}

TEST(Song, EndsWithItsLastTrackWhateverFollows) {
    const std::string file = chunk("MThd", {0, 0, 0, 1, 0, 96}) + chunk("MTrk", std::string("\x00\x90\x3C\x64", 4));
    for (const std::string filling : {"\x1A", "\x1A\x1A\x1A\x1A\x1A\x1A\x1A\x1A\x1A"})
        EXPECT_EQ(parseMidiFile(bytesOf(file + filling), 1000).events.size(), 1u);
}

TEST(Song, LeavesOutABandsDrums) {
    Song drums{.events = {{0, {0x99, 36, 100}}, {1, {0xB0, 7, 100}}}, .tempos = {}}, band = drums;
    band.events.push_back({2, {0x90, 60, 100}});
    band.events.push_back({3, {0x99, 38, 100}});
    for (Song* song : {&drums, &band}) leaveOutDrums(*song);
    EXPECT_EQ(drums.events.size(), 2u) << "without a band they stay";
    ASSERT_EQ(band.events.size(), 2u);
    EXPECT_EQ(band.events[0].sample, 1);
    EXPECT_EQ(band.length, 2) << "or a file ends with silence";
}

TEST(Song, SaysWhatIsWrongWithAFile) {
    const std::string header = chunk("MThd", {0, 0, 0, 1, 0, 96});
    for (const auto& [bytes, complaint] : std::vector<std::pair<std::string, std::string>>{
             {"", "is cut short or damaged"},
             {"RIFF1234", "is no MIDI file"},
             {chunk("MThd", {0, 2, 0, 1, 0, 96}), "is a MIDI file of a kind that can't be played"},
             {chunk("MThd", {0, 0, 0, 1, 0, 0}), "is damaged"},
             {header + std::string("MTrk\x7F\xFF\xFF\xFF", 8), "is cut short or damaged"},
             {header + chunk("MTrk", {0, 60, 60}), "is damaged"},
             {header + chunk("MTrk", "\xFF\xFF\xFF\xFF\xFF"), "is damaged"}})
        EXPECT_EQ(error([&, &bytes = bytes] { parseMidiFile(bytesOf(bytes), 44100); }), complaint);
    const auto parse = [](Bytes bytes) { return parseMidiFile(bytes, 44100); };
    EXPECT_EQ(error([&] { readFile("/no.mid", parse); }), "/no.mid can't be opened.");
    EXPECT_EQ(error([&] { readFile("CMakeLists.txt", parse); }), "CMakeLists.txt is no MIDI file.");
}

TEST(EndSignals, AClosedTerminalAsksToEndUnlessItIsIgnored) {
    std::signal(SIGHUP, SIG_IGN);  // as nohup does
    catchEndSignals();
    std::raise(SIGHUP);
    EXPECT_FALSE(askedToEnd());
    std::signal(SIGHUP, SIG_DFL);
    catchEndSignals();
    for (int i = 0; i < 2; ++i) std::raise(SIGHUP);
    EXPECT_TRUE(askedToEnd());
}

TEST(WavFile, EndsWholeWhereItsHeaderCanCountNoFurther) {
    const TemporaryHome home;
    const std::string path = home.path / "long.wav";
    WavFile file(path, 1, 44100);
    EXPECT_GT(file.mostBytes + 36, file.mostBytes) << "the header's first length counts the header too";
    file.mostBytes = 13;
    const float sound[] = {0.5f, 0.5f}, *const channels[] = {sound};
    for (int i = 0; i < 2; ++i) file.write(channels, 2);
    EXPECT_NE(error([&] { file.write(channels, 2); }), "");
    const std::vector<std::uint8_t> bytes =
        readFile(path, [](Bytes all) { return std::vector(all.begin(), all.end()); });
    ASSERT_EQ(bytes.size(), 44u + 12);
    EXPECT_EQ(bytes[40], 12);
}

class HostProgram : public testing::Test {
protected:
    void SetUp() override { standIn::reset(); }
    const Module module{
        {static_cast<aax::Result (*)(aax::Collection&)>(&describeEffects), &Os::pumpEvents, &Os::fireTimers}};
};

TEST_F(HostProgram, NotesStartOnTheirFrameWhateverTheBlock) {
    Song song;
    for (const int sample : {0, 1, 99, 511, 512, 513, 4095, 4096, 5000, 9999})
        song.events.push_back({sample, {0x90, 60, 1}});
    song.tempos = {{0, 120, 4, 4}};
    song.length = 9999;
    for (const int block : {1, 63, 64, 512, 1537, 4096}) {
        Instance instance(module, *module.variant("Zelk"), 44100);
        RenderOptions options;
        options.block = block;
        options.seconds = 10000 / 44100.0;
        world.log.clear();
        renderSong(instance, song, options);
        std::int64_t frames = 0;
        std::vector<std::int64_t> starts;
        for (const std::string& line : world.log) {
            if (line.starts_with("process")) frames += std::stoi(line.substr(8));
            if (line.starts_with("midi")) starts.push_back(frames);
        }
        EXPECT_EQ(frames, 10000);
        EXPECT_EQ(starts, (std::vector<std::int64_t>{0, 1, 99, 511, 512, 513, 4095, 4096, 5000, 9999})) << block;
    }
}

TEST_F(HostProgram, KeepsSessions) {
    const std::string state = "state";
    world.chunks[fourCharCode("chnk")] = {state.begin(), state.end()};
    Instance instance(module, *module.variant("Zelk"), 44100);
    const std::vector<Chunk> saved = instance.save();
    ASSERT_EQ(saved.size(), 4u);  // no MIDI assignments
    const TemporaryHome home;
    const std::filesystem::path path = home.path / "a.session";
    writeSession(path, saved);
    EXPECT_EQ(readFile(path, &parseSession), saved);
    EXPECT_NE(error([&] { writeSession(home.path, saved); }), "");  // a folder

    instance.idle();
    EXPECT_FALSE(instance.isModified());
    dynamic_cast<zovPlugin::IAutomationInterface&>(*standIn::Plugin::last->adapter).setValue(0, 0.9f);
    instance.idle();
    EXPECT_TRUE(instance.isModified());
    instance.restore(saved);
    instance.idle();
    EXPECT_FALSE(instance.isModified());
    EXPECT_EQ(standIn::Plugin::last->root.values[0], 0.25f);

    // A session cut short anywhere, or with a length that is wrong, is refused as a whole.
    std::ifstream file(path, std::ios::binary);
    const std::string whole{std::istreambuf_iterator<char>(file), {}};
    for (const std::size_t length : {3, 9, 40, 64, 70, static_cast<int>(whole.size()) - 1})
        EXPECT_NE(error([&] { parseSession(bytesOf(whole.substr(0, length))); }), "") << length;
    std::string wrong = whole;
    wrong[11] = '\x80';  // a negative length
    EXPECT_EQ(error([&] { parseSession(bytesOf(wrong)); }), "is damaged; nothing of it was loaded");
}

TEST_F(HostProgram, ThreadsMeetInTheBinding) {
    world.chunks[fourCharCode("chnk")] = {1};
    world.silentLog = true;
    stress(module, 2);
}

}  // namespace
