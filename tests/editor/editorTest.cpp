// The whole editor on the whole instrument. With PICTURES set to a folder the pages are saved there.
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

namespace {

using namespace zov::InterfaceId;

struct EditorTest : testing::Test {
    EditorTest() {
        registerPlugin();
        registerEditor();
        init.reset(zovPlugin::InitObjectFactory::instance().create("ZOVInitObject"));
        plugin.reset(zovPlugin::PluginFactory::instance().create("ZOVPluginInstance", &host));
        plugin->addInterface(&host, Automation);
        plugin->addInterface(&host, DspParent);
        auto* stream = dynamic_cast<kxStreamInfo*>(plugin->queryInterface(StreamInfo));
        auto* root = dynamic_cast<zovPlugin::IDSPInterface*>(plugin->queryInterface(DspRoot));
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

    std::unique_ptr<zovPlugin::CInitObject> init;
    standIn::Host host;
    std::unique_ptr<zovPlugin::CPlugin> plugin;
    ZelkGUI* editor = nullptr;
};

}  // namespace

TEST_F(EditorTest, ShowsItsPages) {
    editor->reparent(nullptr, 0, 0);
    for (const char* button : {"EasyPageButton", "MainPageButton", "WavePageButton", "SetupPageButton"}) {
        QElapsedTimer clock;
        clock.start();
        press(button);
        editor->grab();
        std::printf("%s: %lld ms\n", button, clock.elapsed());
        save(button);
    }
}
