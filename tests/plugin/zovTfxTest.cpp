#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QtCore/QBuffer>
#include <QtCore/QFile>
#include <csignal>

#include "plugin/zovTfx.h"
#include "tests/support/TemporaryHome.h"

namespace {

constexpr int zelk = fourCharCode("Zelk"), state = fourCharCode("Kxlm"), midi = fourCharCode("midi");
const zovTfxReader reader(zelk);

struct PresetFile : testing::Test {
    QByteArray written(const zovTfxData& data, int product = zelk) {
        EXPECT_TRUE(zovTfxWriter(product).write(data, path));
        return content();
    }
    QByteArray content() {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }
    static zovTfxData parsed(QByteArray bytes) {
        QBuffer buffer(&bytes);
        buffer.open(QIODevice::ReadOnly);
        return reader.read(buffer);
    }

    TemporaryHome home;
    const QString path = QString::fromStdString(home.path.string()) + "/Preset.tfx";
};

TEST_F(PresetFile, KeepsItsFormat) {
    EXPECT_EQ(written({.controls = {0, 1}}).toHex(),
              "00000054"
              "00000001"
              "4b786c6d"
              "5a656c6b"
              "5a656c6b"
              "656c636b" +
                  QByteArray(64, '0') +
                  "01010101"
                  "645f0000"
                  "0000000000000000"
                  "645f0000"
                  "3ff0000000000000");
    const auto read = reader.read(path);
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->complete);
    EXPECT_EQ(read->controls, (std::vector<float>{0, 1}));
    EXPECT_EQ(read->chunks.size(), 1u);
    EXPECT_FALSE(reader.read(path + "x"));
}

TEST_F(PresetFile, HoldsChunksOfItsProduct) {
    const zovTfxData data{.chunks = {{midi, {'m'}}, {state, {'s', 't'}}}};
    const QByteArray bytes = written(data);
    EXPECT_LT(bytes.indexOf("elck"), bytes.indexOf("st"));
    EXPECT_LT(bytes.indexOf("st"), bytes.indexOf("midi"));

    const QByteArray later = written({.chunks = {{midi, {'n'}}}});
    const QByteArray foreign = written({.chunks = {{midi, {'o'}}}}, fourCharCode("Othr"));
    zovTfxData read = parsed(bytes + later + foreign);
    EXPECT_TRUE(read.complete);
    EXPECT_EQ(read.chunks.size(), 3u);
    EXPECT_EQ(read.chunks[midi], std::vector{'n'});
    EXPECT_EQ(read.chunks[state], (std::vector{'s', 't'}));
    EXPECT_TRUE(parsed(foreign).chunks.empty());
}

TEST_F(PresetFile, IsMarkedWhenDamaged) {
    const QByteArray bytes = written({.chunks = {{state, std::vector<char>(300)}}, .controls = {1, 1}});
    const int firstChunk = 84;
    for (int length = 1; length < bytes.size(); ++length)
        EXPECT_EQ(parsed(bytes.left(length)).complete, length == firstChunk) << length;
    for (const char* size : {"00000000", "00000037", "ffffffff", "7fffffff"}) {
        const zovTfxData read = parsed(bytes.left(firstChunk) + QByteArray::fromHex(size) + bytes.mid(firstChunk + 4));
        EXPECT_FALSE(read.complete);
        EXPECT_EQ(read.controls.size(), 2u);
    }
}

TEST_F(PresetFile, StaysWhenANewOneCantBeWritten) {
    const QByteArray old = written({.controls = {1}});
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{1000, before.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const bool done = zovTfxWriter(zelk).write({.chunks = {{state, std::vector<char>(5000)}}}, path);
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_FALSE(done);
    EXPECT_EQ(content(), old);
    EXPECT_FALSE(zovTfxWriter(zelk).write({}, "/nowhere/Preset.tfx"));
}

}  // namespace
