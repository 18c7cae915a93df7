// The whole instrument without a host binding.
#include <gtest/gtest.h>

#include <QtCore/QDir>

#include "plugin/ZelkInitObject.h"
#include "plugin/ZelkPlugin.h"
#include "plugin/zovTfx.h"
#include "tests/plugin/StandIn.h"
#include "tests/support/signals.h"

namespace {

using namespace zov::InterfaceId;

struct Instance : testing::Test {
    Instance() {
        registerPlugin();
        init.reset(zovPlugin::InitObjectFactory::instance().create("ZOVInitObject"));
        plugin.reset(zovPlugin::PluginFactory::instance().create("ZOVPluginInstance", &host));
    }
    void start() {
        auto* stream = dynamic_cast<kxStreamInfo*>(plugin->queryInterface(StreamInfo));
        root = dynamic_cast<zovPlugin::IDSPInterface*>(plugin->queryInterface(DspRoot));
        midi = dynamic_cast<zovPlugin::IMIDIInterface*>(plugin->queryInterface(MidiInput));
        ASSERT_TRUE(stream && root && midi);
        stream->setMaxBlockSize(blockSize);
        ASSERT_TRUE(root->setStreamInfo(stream));
    }
    std::vector<float> render(double seconds) {
        std::vector<float> sound, right(blockSize);
        for (int blocks = static_cast<int>(seconds * 44100 / blockSize); blocks > 0; --blocks) {
            sound.resize(sound.size() + blockSize);
            float* const out[] = {sound.data() + sound.size() - blockSize, right.data()};
            int flags = zovPlugin::ProcessFlags::ClearOutputs;
            root->process(nullptr, out, blockSize, flags, 0);
            plugin->idle();
        }
        return sound;
    }
    // The second one after a change: values glide, and echoes of the old sound last.
    std::vector<float> playChord() {
        playChordOnce();
        return playChordOnce();
    }
    std::vector<float> playChordOnce() {
        for (const int status : {0x90, 0x80}) {
            for (const int note : {48, 55, 64}) {
                MidiEvent event = midiMessage(status, note, 100);
                midi->midiInFromPort(event, 0, true);
            }
            if (status == 0x90) chord = render(1);
        }
        render(4);  // until nothing of it is left
        return chord;
    }

    static constexpr int blockSize = 512;
    std::unique_ptr<zovPlugin::CInitObject> init;
    standIn::Host host;
    std::unique_ptr<zovPlugin::CPlugin> plugin;
    zovPlugin::IDSPInterface* root = nullptr;
    zovPlugin::IMIDIInterface* midi = nullptr;
    std::vector<float> chord;
};

TEST_F(Instance, PreparesTheProcess) {
    const auto* info = dynamic_cast<zovPlugin::IRTASPluginInfoInterface*>(init->queryInterface(PluginInfo));
    ASSERT_TRUE(info);
    EXPECT_EQ(info->description().productId, fourCharCode("Zelk"));
    EXPECT_EQ(init->queryInterface(DspRoot), nullptr);
    EXPECT_EQ(QCoreApplication::applicationName(), "Zelk");
    EXPECT_EQ(QCoreApplication::organizationName(), "ZovanticCo");
    EXPECT_EQ(qgetenv("QT_FONT_DPI"), "96");

    const QCoreApplication* application = QCoreApplication::instance();
    EXPECT_TRUE(application);
    const auto second = std::make_unique<ZelkInitObject>();
    EXPECT_EQ(QCoreApplication::instance(), application);
}

TEST_F(Instance, LeavesTheHostsApplicationAlone) {
    init.reset();
    EXPECT_FALSE(QCoreApplication::instance());
    int count = 0;
    const QApplication hosts(count, nullptr);
    init = std::make_unique<ZelkInitObject>();
    init.reset();
    EXPECT_EQ(QCoreApplication::instance(), &hosts);
}

TEST_F(Instance, BuildsItsPartsWhenAsked) {
    for (const int id : {MidiInput, DspAsyncMidi, Controller, ProgramController})
        EXPECT_FALSE(plugin->queryInterface(id)) << id;
    auto* const router = plugin->queryInterface(DspRoot);
    EXPECT_TRUE(router);
    EXPECT_EQ(plugin->queryInterface(DspRoot), router);
    EXPECT_TRUE(plugin->queryInterface(MidiInput));
    EXPECT_TRUE(dynamic_cast<zovPlugin::IDSPAsyncMidiInterface*>(plugin->queryInterface(DspAsyncMidi)));
}

TEST_F(Instance, SoundsTheSameFromAPreset) {
    start();
    for (int i = 0; i < 27; ++i) root->setParameter(i, i % 3 ? root->getParameter(i) : 0.3f);
    const std::vector<float> before = playChord();
    EXPECT_GT(levelDb(before), -60);

    const QString path = QDir::homePath() + "/chord.tfx";
    zovTfxData data{.chunks = {{fourCharCode("Kxlm"), plugin->getChunk(fourCharCode("chnk"))}}};
    for (int i = 0; i < 247; ++i) data.controls.push_back(root->getParameter(i));
    ASSERT_TRUE(zovTfxWriter(fourCharCode("Zelk")).write(data, path));

    for (int i = 0; i < root->getParameterCount(false); ++i) root->setParameter(i, 1 - root->getParameter(i));
    EXPECT_FALSE(soundAlike(playChord(), before, 44100));

    const auto read = zovTfxReader(fourCharCode("Zelk")).read(path);
    ASSERT_TRUE(read && read->complete);
    const std::vector<char>& state = read->chunks.at(fourCharCode("Kxlm"));
    EXPECT_TRUE(plugin->setChunk(fourCharCode("chnk"), state.data(), static_cast<int>(state.size())));
    for (int i = 0; i < 247; ++i) root->setParameter(i, read->controls[i]);
    EXPECT_TRUE(soundAlike(playChord(), before, 44100));
}

}  // namespace
