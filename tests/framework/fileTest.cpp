#include <gtest/gtest.h>

#include <cmath>

#include <filesystem>
#include <memory>

#include "framework/N4File.h"
#include "framework/N4File_QT.h"
#include "framework/kxStreamInfo.h"
#include "framework/log.h"

namespace {

TEST(File, WhatIsWrittenIsRead) {
    const std::string path = std::filesystem::temp_directory_path() / "zelk \xc3\xa4 file";
    for (const FileOpener open : {N4FileOpenHook, FileOpener(openFileWithQt)}) {
        {
            std::unique_ptr<N4File> file(open(path.c_str(), true));
            ASSERT_TRUE(file);
            EXPECT_TRUE(file->write("0123456789", 10));
            EXPECT_EQ(file->position(), 10);
            EXPECT_TRUE(file->seek(2));
            EXPECT_TRUE(file->write("ab", 2));
        }
        std::unique_ptr<N4File> file(open(path.c_str(), false));
        ASSERT_TRUE(file);
        EXPECT_EQ(file->size(), 10);
        EXPECT_TRUE(file->seek(1));
        char text[20] = {};
        EXPECT_EQ(file->read(text, 20), 9);
        EXPECT_STREQ(text, "1ab456789");
        EXPECT_EQ(file->read(text, 1), 0);
        EXPECT_FALSE(file->seek(-1));
        std::filesystem::remove(path);

        EXPECT_FALSE(open(path.c_str(), false));
        EXPECT_FALSE(open("/", false));
        EXPECT_FALSE(open("/nowhere/at all", true));
    }
}

TEST(StreamInfo, IgnoresRatesAndTemposThatCannotBe) {
    kxStreamInfo stream;
    EXPECT_FALSE(stream.setTempo(120));
    EXPECT_TRUE(stream.setTempo(60));
    EXPECT_FALSE(stream.setTempo(0));
    stream.setSampleRate(48000);
    EXPECT_FALSE(stream.setTempo(10001));
    for (const float rate : {0.0f, 999.0f, 1.1e6f, NAN}) stream.setSampleRate(rate);
    for (const auto& [numerator, denominator] : {std::pair(6, 8), {0, 4}, {4, -4}, {1001, 4}, {4, 1001}})
        stream.setMeter(numerator, denominator);
    EXPECT_EQ(stream.quarterNotesPerBar(), 3);
    EXPECT_DOUBLE_EQ(stream.samplesPerQuarterNote(), 48000);
    EXPECT_DOUBLE_EQ(stream.advance(24000), 0.5);
}

TEST(Logger, ANewRegistryTakesOverAndRenewsTheStreams) {
    struct Named : zov::LoggerRegistry {
        std::unique_ptr<zov::OutputStream> createStream(int) override {
            return std::make_unique<zov::ConsoleOutputStream>("x");
        }
    };
    auto* first = new zov::LoggerRegistry;
    EXPECT_EQ(first->stream(1), nullptr);
    auto* second = new Named;
    EXPECT_EQ(zov::LoggerRegistry::installed(), second);
    EXPECT_EQ(second->stream(1), nullptr);
    second->renewStreams();
    EXPECT_NE(second->stream(1), nullptr);
    delete second;
    EXPECT_EQ(zov::LoggerRegistry::installed(), nullptr);
}

}  // namespace
