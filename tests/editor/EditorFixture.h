// The whole editor on the whole instrument.
#pragma once

#include <gtest/gtest.h>

#include <QtCore/QElapsedTimer>
#include <QtTest/QTest>
#include <QtWidgets/QPushButton>
#include <vector>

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
        root = dynamic_cast<zovPlugin::IDSPInterface*>(plugin->queryInterface(DspRoot));
        root->setStreamInfo(dynamic_cast<kxStreamInfo*>(plugin->queryInterface(StreamInfo)));
        QElapsedTimer clock;
        clock.start();
        editor = dynamic_cast<ZelkGUI*>(plugin->queryInterface(Editor));
        buildTime = clock.elapsed();
        editor->reparent(nullptr, 0, 0);
        editor->idle();
        host.log.take();
    }
    template <typename Widget = QWidget>
    Widget* find(const QString& name) {
        auto* found = editor->findChild<Widget*>(name);
        EXPECT_TRUE(found) << name.toStdString();
        return found;
    }
    void press(const QString& button) {
        if (auto* found = find<QPushButton>(button)) QTest::mouseClick(found, Qt::LeftButton);
    }
    QString page() { return editor->controller().pageName(); }
    QByteArray state() {
        int length = 0;
        const char* bytes = editor->saveState(length);
        return QByteArray(bytes, length);
    }

    // Plays on for that many blocks of 10 ms, with the idle ticks of a host.
    void play(int blocks) {
        std::vector<float> left(441), right(441);
        float* const channels[] = {left.data(), right.data()};
        for (int i = 0; i < blocks; ++i) {
            int flags = zovPlugin::ProcessFlags::ClearOutputs;
            root->process(channels, channels, 441, flags, 0);
            if (i % 5 == 0) tick();
        }
        tick();
    }
    void tick() {
        plugin->idle();
        editor->idle();
    }

    void save(const char* name) {  // when PICTURES names a folder for them
        if (const char* folder = std::getenv("PICTURES")) editor->grab().save(QString("%1/%2.png").arg(folder, name));
    }

    std::unique_ptr<zovPlugin::CInitObject> init;
    standIn::Host host;
    std::unique_ptr<zovPlugin::CPlugin> plugin;
    zovPlugin::IDSPInterface* root;
    ZelkGUI* editor;
    qint64 buildTime;
};
