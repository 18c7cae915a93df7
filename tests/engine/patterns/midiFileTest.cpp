#include <gtest/gtest.h>

#include "engine/patterns/MidiFile.h"

using namespace Zov::N4;
using namespace std::string_literals;

namespace {

const std::string head = "MThd\0\0\0\6\0\1\0\1\1\xE0"s;  // one track, 480 ticks

std::string track(const std::string& events) {
    return "MTrk\0\0\0"s + static_cast<char>(events.size()) + events;
}

std::string describe(const std::vector<MidiFileEvent>& events) {
    std::string text;
    for (const auto& event : events) {
        char line[64];
        std::snprintf(line, sizeof line, "%g:%02X.%d.%d ", event.time, event.status, event.data1, event.data2);
        text += line;
    }
    return text;
}

}  // namespace

TEST(MidiFile, ReadsWhatItWrites) {
    MidiFileWriter writer(2048);
    writer.begin("Song", "Notice");
    writer.writeTempo(150);
    writer.beginTrack("Part");
    writer.writeEvent(0x90, 60, 100);
    writer.advance(16384 / 480.0);
    writer.writeEvent(0x90, 60, 0);
    writer.writeEvent(0xC3, 7, 0);
    const std::string image(writer.finish());
    EXPECT_EQ(writer.finish(), image) << "finishing twice changes nothing";
    EXPECT_NE(image.find("\0\x90\x3C\x64\x81\x80\0\x3C\0\0\xC3\7\0\xFF\x2F\0"s), image.npos);

    MidiFileReader reader;
    ASSERT_TRUE(reader.parse(image.data(), image.size()));
    EXPECT_EQ(reader.tracks.size(), 2u);
    EXPECT_EQ(reader.sequenceName, "Song");
    EXPECT_EQ(reader.tempo, 150);
    reader.mergeTracks();
    EXPECT_EQ(describe(reader.tracks.at(0)),
              "0:02.0.0 0:03.0.0 0:51.0.0 0:03.0.0 0:90.60.100 34.1333:90.60.0 34.1333:C3.7.0 34.1333:2F.0.0 ");
}

TEST(MidiFile, StopsAtTheEndOfItsBuffer) {
    for (int size = 0; size < 200; ++size) {
        MidiFileWriter writer(size);
        writer.begin("Name", std::string(300, 'x').c_str());
        for (int i = 0; i < 100; ++i) {
            writer.advance(1000);
            if (i % 20 == 0) writer.beginTrack("Track");
            writer.writeEvent(0x90 + i % 2, i, 100);
            writer.writeTempo(100);
        }
        const std::string image(writer.finish());
        MidiFileReader reader;
        EXPECT_EQ(reader.parse(image.data(), image.size()), !image.empty()) << size;
        EXPECT_LE(image.size(), static_cast<std::size_t>(size));
        EXPECT_EQ(image.empty(), size < 32 + 22) << size;
    }
}

TEST(MidiFile, ReadsTempoBarsAndRunningStatus) {
    const std::string events =
        "\0\xFF\x51\3\7\xA1\x20\0\xFF\x51\3\6\x1A\x80\0\xFF\x51\1\7\0\xFF\x58\4\6\3\x18\x08"  // 120, 150, cut, 6/8
        "\0\x90\x3C\x40\x83\x60\xF0\2\1\xF7\0\x3E\x41\0\xFF\x2F\0"s;
    MidiFileReader reader;
    const std::string image = head + track(events);
    ASSERT_TRUE(reader.parse(image.data(), image.size()));
    EXPECT_EQ(reader.tempo, 120);
    EXPECT_EQ(reader.tracks[0][1].value, 120);
    EXPECT_EQ(reader.beatsPerBar, 3);
    EXPECT_EQ(describe(reader.tracks[0]),
              "0:51.0.0 0:51.0.0 0:51.0.0 0:58.0.0 0:90.60.64 1:F0.0.0 1:90.62.65 1:2F.0.0 ");
    EXPECT_EQ(reader.tracks[0][5].data, "\xF0\1\xF7");
}

TEST(MidiFile, RefusesDamage) {
    const std::string good = "\0\x90\x3C\x40"s;
    const std::pair<const char*, std::string> damaged[] = {
        {"another file", "RIFF" + std::string(30, '\0')},
        {"too short", head},
        {"division 0", std::string(head).replace(12, 2, "\0\0"s) + track(good)},
        {"no track", head + "MTrx" + track(good).substr(4)},
        {"a track longer than the file", head + track(good).substr(0, 11)},
        {"an event beyond its track", head + track("\0\x90\x3C"s)},
        {"a meta event beyond its track", head + track("\0\xFF\1\x84\x80\x80\0"s)},
        {"status F7", head + track("\0\xF7\0\0"s)},
        {"data without a status", head + track("\0\x3C\x40\0"s)},
    };
    for (const auto& [what, image] : damaged) {
        MidiFileReader reader;
        EXPECT_FALSE(reader.parse(image.data(), image.size())) << what;
        EXPECT_TRUE(reader.tracks.empty()) << what;
    }
}
