// The whole editor on the whole instrument.
#pragma once

#include <gtest/gtest.h>

#include <QtCore/QElapsedTimer>
#include <QtTest/QTest>
#include <QtWidgets/QPushButton>

#include "editor/CFenwrightController.h"
#include "editor/ZelkGUI.h"
#include "editor/registerEditor.h"
#include "plugin/ZelkInitObject.h"
#include "plugin/ZelkPlugin.h"
#include "tests/plugin/StandIn.h"

struct EditorTest : testing::Test {
    EditorTest() {
        using namespace zov::InterfaceId;
        registerPlugin();
        registerEditor();
        init.reset(zovPlugin::InitObjectFactory::instance().create("ZOVInitObject"));
        plugin.reset(zovPlugin::PluginFactory::instance().create("ZOVPluginInstance", &host));
        plugin->addInterface(&host, Automation);
        plugin->addInterface(&host, DspParent);
        auto* stream = dynamic_cast<kxStreamInfo*>(plugin->queryInterface(StreamInfo));
        root = dynamic_cast<zovPlugin::IDSPInterface*>(plugin->queryInterface(DspRoot));
        root->setStreamInfo(stream);
        QElapsedTimer clock;
        clock.start();
        editor = dynamic_cast<ZelkGUI*>(plugin->queryInterface(Editor));
        std::printf("The editor is built in %lld ms\n", clock.elapsed());
    }
    void press(const char* button) {
        auto* found = editor->findChild<QPushButton*>(button);
        ASSERT_TRUE(found) << button;
        QTest::mouseClick(found, Qt::LeftButton);
    }
    void save(const char* name) {
        editor->idle();
        if (const char* folder = std::getenv("PICTURES")) editor->grab().save(QString("%1/%2.png").arg(folder, name));
    }

    // Plays on for that many blocks of 10 ms, with the idle ticks of a host.
    void play(int blocks) {
        std::vector<float> left(441), right(441);
        float* const channels[] = {left.data(), right.data()};
        for (int i = 0; i < blocks; ++i) {
            int flags = 0;
            root->process(channels, channels, 441, flags, 0);
            if (i % 5 == 0) tick();
        }
        tick();
    }
    void tick() {
        plugin->idle();
        editor->idle();
    }

    std::unique_ptr<zovPlugin::CInitObject> init;
    standIn::Host host;
    std::unique_ptr<zovPlugin::CPlugin> plugin;
    zovPlugin::IDSPInterface* root = nullptr;  // the router
    ZelkGUI* editor = nullptr;
};
