#include <gtest/gtest.h>

#include "kxQtGUI/Action.h"
#include "plugin/QDataStreamQt43.h"
#include "tests/plugin/StandIn.h"

namespace {

constexpr int chnk = fourCharCode("chnk"), chna = fourCharCode("chna"), midi = fourCharCode("midi");

std::vector<std::string> alerts;
struct Alert final : Action {
    explicit Alert(const QString& title) : title(title.toStdString()) {}
    bool trigger() override {
        alerts.push_back(title);
        return true;
    }
    std::string title;
};

struct State : testing::Test {
    bool set(int id, const QByteArray& bytes) { return plugin.setChunk(id, bytes.constData(), bytes.size()); }
    QByteArray get(int id) {
        const std::vector<char> bytes = plugin.getChunk(id);
        return {bytes.data(), static_cast<int>(bytes.size())};
    }
    static QByteArray state(int marker, int version, const QByteArray& data) {
        QByteArray bytes;
        QDataStreamQt43(&bytes, QIODevice::WriteOnly) << marker << QString("Zelk") << version << data << 0xDEADBEEFu;
        return bytes;
    }

    standIn::Plugin plugin{nullptr};
    standIn::Root& root = *plugin.root;
};

TEST_F(State, KeepsItsFormat) {
    root.data[chnk] = "ABCD";
    const QByteArray bytes = get(chnk);
    EXPECT_EQ(bytes.toHex(),
              "0c0a4680"
              "00000008"
              "005a0065006c006b"
              "00000000"
              "00000004"
              "41424344"
              "deadbeef");
    EXPECT_TRUE(set(chna, bytes));
    EXPECT_EQ(root.received[chna], "ABCD");

    EXPECT_TRUE(set(chnk, state(1, 202000000, "old marker")));
    EXPECT_EQ(root.received[chnk], "old marker");
    root.accepts = false;
    EXPECT_FALSE(set(chnk, bytes));
    EXPECT_FALSE(set(chnk, bytes.left(20) + bytes.right(4)));  // cut out of the middle
}

TEST_F(State, PassesOnWhatIsTheRootsOwn) {
    for (const char* bare : {"bare data without a trailer", "\xDE\xAD\xBE\xEF", ""}) {
        EXPECT_TRUE(set(chna, bare));
        EXPECT_EQ(root.received[chna], bare);
    }
    root.data = {{fourCharCode("prst"), "/Default"}, {fourCharCode("ltcy"), "1234"}, {fourCharCode("what"), "?"}};
    EXPECT_EQ(get(fourCharCode("prst")), "/Default");
    EXPECT_EQ(get(fourCharCode("ltcy")), "1234");
    EXPECT_EQ(get(fourCharCode("what")), "");
    EXPECT_TRUE(set(fourCharCode("prst"), "/Bass"));
    EXPECT_EQ(root.received[fourCharCode("prst")], "/Bass");
    EXPECT_FALSE(set(fourCharCode("what"), "?"));
}

TEST_F(State, OfANewerVersionLoadsNothingAndSaysSo) {
    editorCreators.alert = [](const QString& title, const QString&) -> std::unique_ptr<Action> {
        return std::make_unique<Alert>(title);
    };
    EXPECT_FALSE(plugin.isIncompatibleSettings());
    EXPECT_TRUE(set(chna, state(202000000, 202000001, "new")));
    EXPECT_TRUE(plugin.isIncompatibleSettings());
    EXPECT_TRUE(root.received.empty());
    EXPECT_TRUE(alerts.empty());
    plugin.idle();
    plugin.idle();
    EXPECT_EQ(alerts, std::vector<std::string>{"incompatible settings"});
    EXPECT_TRUE(set(chna, state(202000000, 0, "")));
    EXPECT_FALSE(plugin.isIncompatibleSettings());
    editorCreators = {};
}

TEST_F(State, HoldsTheAssignments) {
    const QByteArray bytes = get(midi);
    plugin.assignments()->append(9, &root, 1);
    const QByteArray changed = plugin.assignments()->saveAssignments();
    root.accepts = false;
    QByteArray tooMany = bytes;
    const int count = bytes.indexOf(QByteArray::fromHex("0000000100000007"));
    ASSERT_GT(count, 0);
    tooMany[count + 2] = 0x20;
    EXPECT_FALSE(set(midi, tooMany));
    EXPECT_EQ(plugin.assignments()->saveAssignments(), changed);
    EXPECT_TRUE(set(midi, bytes));
    EXPECT_FALSE(plugin.assignments()->find(&root, 1));
}

}  // namespace
