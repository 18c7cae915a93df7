#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "framework/N4File.h"
#include "framework/keyedData.h"
#include "tests/engine/modules/rig/RunningModule.h"

namespace {

std::string disk;
std::int64_t writesLeft;

struct MemoryFile : N4File {
    std::int64_t size() const override { return 0; }
    std::int64_t position() const override { return place; }
    bool seek(std::int64_t offset) override { return (place = offset) >= 0; }
    std::int64_t read(void*, std::int64_t) override { return 0; }
    bool write(const void* data, std::int64_t length) override {
        if (writesLeft-- == 0) return false;
        disk.resize(std::max<std::size_t>(disk.size(), place));
        disk.replace(place, length, static_cast<const char*>(data), length);
        place += length;
        return true;
    }
    std::int64_t place = 0;
};

template <typename T>
T onDisk(std::size_t at) {
    return valueOf<T>(&disk.at(at), static_cast<int>(disk.size() - at)).value();
}

// Its input is a ramp that tells the number of each frame, upside down on the right.
struct Recorder : RunningModule {
    static constexpr float unit = 0x1p-20f;

    explicit Recorder(float rate) : RunningModule("AudioRecorder", rate) {}

    std::vector<int> run(int frames) {
        StereoSignal ramp;
        for (int i = 0; i < frames; ++i) {
            ramp[0].push_back(static_cast<float>(now + i) * unit);
            ramp[1].push_back(-ramp[0].back());
        }
        ramp = process(ramp);
        std::vector<int> numbers;
        for (const float sample : ramp[1]) numbers.push_back(static_cast<int>(-sample / unit));
        return numbers;
    }

    bool save(int failingWrite = -1) {
        disk.clear();
        writesLeft = failingWrite;
        const FileOpener hook =
            std::exchange(N4FileOpenHook, [](const char*, bool) -> N4File* { return new MemoryFile; });
        const bool saved = tell(**this, 8, std::string("loop.wav"));
        N4FileOpenHook = hook;
        return saved;
    }

    // Of the first and the last frame in the file.
    static std::pair<int, int> savedNumbers() {
        const auto number = [](std::size_t at) { return ((onDisk<std::int32_t>(at - 1) >> 8) + 4) >> 3; };
        return {number(44), number(disk.size() - 32 - 6)};
    }

    std::vector<std::int16_t> overview() {
        const auto bytes = askBytes(**this, 6);
        std::vector<std::int16_t> values(bytes.size() / 2);
        std::memcpy(values.data(), bytes.data(), bytes.size());
        return values;
    }
};

}  // namespace

TEST(AudioRecorder, LoopsTheLastBarsFromTheNextBarLineOn) {
    Recorder recorder(8000);  // a bar has 16,000 frames
    recorder.jumpTo(-8);
    recorder.run(40000);
    EXPECT_EQ(ask<float>(*recorder, 7), -1);
    recorder.choose("Mode", "Play");
    const std::vector<int> heard = recorder.run(80000);
    for (int i = 0; i < 80000; ++i) ASSERT_EQ(heard[i], i < 8000 ? 40000 + i : 16000 + (i - 8000) % 32000) << i;
    EXPECT_EQ(ask<float>(*recorder, 7), 0.25f);
    EXPECT_GT(peakOf(recorder.render(512)), 0);
    EXPECT_FALSE(recorder.isSilent());

    recorder.choose("Mode", "Pause");
    EXPECT_EQ(recorder.run(7488).back(), 127999);
    recorder.choose("Mode", "Record");  // what was there is gone
    recorder.run(100);
    recorder.choose("Mode", "Play");
    const std::vector<int> again = recorder.run(15900 + 32000);
    EXPECT_EQ(again[15900 + 15999], 0);
    EXPECT_EQ(again[15900 + 16000], 128000);
}

TEST(AudioRecorder, PassesItsInputWhileThereIsNothingToLoop) {
    Recorder recorder(8000);
    recorder.choose("Mode", "Play");
    recorder.load(recorder.RunningModule::save());
    EXPECT_EQ(recorder.run(100).back(), 99);
}

TEST(AudioRecorder, SavesUpToTheLastBarLine) {
    Recorder recorder(48000);
    recorder.run(3 * 96000 + 50000);
    ASSERT_TRUE(recorder.save());
    ASSERT_EQ(disk.size(), 1152076u);
    EXPECT_EQ(Recorder::savedNumbers(), std::pair(96000, 3 * 96000 - 1));
    EXPECT_EQ(onDisk<std::uint32_t>(4), disk.size() - 8);
    EXPECT_EQ(disk.substr(8, 32), std::string("WAVEfmt \x10\0\0\0\1\0\2\0\x80\xBB\0\0\0\x65\4\0\6\0\x18\0data", 32));
    EXPECT_EQ(disk.substr(disk.size() - 32, 28),
              std::string("acid\x18\0\0\0\5\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\4\0\4\0", 28));
    EXPECT_EQ(onDisk<float>(disk.size() - 4), 120);
    for (int write = 0; write < 5; ++write) EXPECT_FALSE(recorder.save(write)) << write;
    EXPECT_FALSE(tell(*recorder, 8, std::string("/nowhere/loop.wav")));
}

TEST(AudioRecorder, SavesOnlyBarsThatAreStillThere) {
    Recorder recorder(8000);
    recorder.setTempo(60);  // four bars fill the memory
    recorder.choose("Bars", "4 Bars");
    recorder.run(5 * 32000 + 100);
    ASSERT_TRUE(recorder.save());
    EXPECT_EQ(Recorder::savedNumbers(), std::pair(3 * 32000, 5 * 32000 - 1));
    recorder.choose("Mode", "Pause");
    recorder.run(40000);
    ASSERT_TRUE(recorder.save());
    EXPECT_EQ(Recorder::savedNumbers(), std::pair(2 * 32000, 6 * 32000 - 1));
    recorder.setTempo(5);
    EXPECT_FALSE(recorder.save());
}

TEST(AudioRecorder, OverviewScrollsOrStartsAtABarLine) {
    Recorder recorder(8000);
    for (const std::int32_t refused : {0, -1, 161}) EXPECT_FALSE(tell(*recorder, 9, refused));
    EXPECT_EQ(recorder.overview().size(), 320u);
    EXPECT_TRUE(tell<std::int32_t>(*recorder, 9, 4));
    recorder.choose("Bars", "1 Bar");
    const int changes = ask<std::int32_t>(*recorder, 5).value();
    for (const float level : {0.1f, -5.0f, 5.0f}) {  // a quarter of a bar each
        std::vector<float> quarter(4001);
        quarter[2000] = level;
        recorder.process({quarter, quarter});
    }
    EXPECT_EQ(ask<std::int32_t>(*recorder, 5), changes + 3);
    using Columns = std::vector<std::int16_t>;
    EXPECT_EQ(recorder.overview(), (Columns{0, 18661, -32767, 0, 0, 32767, 0, 0}));
    recorder.choose("OverviewScrollMode", "Continuous");
    EXPECT_EQ(recorder.overview(), (Columns{0, 0, 0, 18661, -32767, 0, 0, 32767}));
    recorder.choose("Bars", "2 Bars");
    EXPECT_EQ(recorder.overview(), (Columns{0, 0, 0, 0, 0, 0, -32767, 18661}));
}

TEST(AudioRecorder, ThreadsSaveWhileItRecords) {
    Recorder recorder(8000);
    std::jthread audio([&] { recorder.run(200000); });
    for (int i = 1; i < 10; ++i) {
        EXPECT_TRUE(recorder.save());
        EXPECT_TRUE(tell(*recorder, 9, 17 * i));
    }
}
