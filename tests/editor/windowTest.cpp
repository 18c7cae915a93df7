// What the window adds around its pages: controllers, dialogs, alerts, and an instance that goes at any moment.
#include <QtCore/QTimer>
#include <QtWidgets/QFileDialog>
#include <QtWidgets/QMenu>
#include <QtWidgets/QMessageBox>

#include "editor/ZelkController.h"
#include "editor/prompts.h"
#include "kxQtGUI/kxApplication.h"
#include "kxQtGUI/kxPoti.h"
#include "tests/editor/EditorFixture.h"
#include "tests/support/TemporaryHome.h"

namespace {

const auto realChooseName = Prompts::chooseName;  // other tests put their own in its place

struct WindowTest : EditorTest {
    template <typename Widget>
    static Widget* topLevel() {
        for (QWidget* widget : QApplication::topLevelWidgets())
            if (auto* found = qobject_cast<Widget*>(widget); found && found->isVisible()) return found;
        return nullptr;
    }
    void run(const char* action) {
        auto* found =
            dynamic_cast<Action*>(zov::findAttribute(dynamic_cast<ZelkPlugin&>(*plugin).router()->root(), action));
        ASSERT_TRUE(found) << action;
        found->trigger();
    }
    void control(int controller, int value) {
        MidiEvent event = midiMessage(0xB0, controller, value);
        dynamic_cast<zovPlugin::IMIDIInterface*>(plugin->queryInterface(zov::InterfaceId::MidiInput))->midiIn(event);
        tick();
    }
};

TEST_F(WindowTest, TeachesAControllerToAKnob) {
    editor->reparent(nullptr, 0, 0);
    press("MainPageButton");
    kxPoti* knob = nullptr;
    for (kxPoti* each : editor->findChildren<kxPoti*>())
        if (each->isVisible() && !editor->dispatcher().getConnectedParameters(each).empty()) knob = each;
    ASSERT_TRUE(knob);
    const kxDSP::kxParameter parameter = editor->dispatcher().getConnectedParameters(knob).front();

    QContextMenuEvent rightClick(QContextMenuEvent::Mouse, {5, 5}, knob->mapToGlobal(QPoint(5, 5)));
    QApplication::sendEvent(knob, &rightClick);
    auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_TRUE(menu);
    EXPECT_EQ(menu->actions().at(2)->text(), "Learn MIDI CC");
    menu->actions().at(2)->trigger();
    menu->close();
    control(20, 127);
    EXPECT_EQ(editor->assignments().find(parameter.node, parameter.index)->controller, 20);
    EXPECT_NE(host.log.take().find("value " + std::to_string(parameter.index) + " 1"), std::string::npos);

    run("./FW_Controller/ResetAssignments");
    EXPECT_FALSE(editor->assignments().find(parameter.node, parameter.index));
}

TEST_F(WindowTest, MayGoAtAnyMoment) {
    const TemporaryHome home;
    editor->reparent(nullptr, 0, 0);
    press("SetupPageButton");  // its background is being blurred
    editor->contextMenuRequested(editor->router().root(), 4, {});
    EXPECT_TRUE(topLevel<QMenu>());

    Prompts::chooseName = realChooseName;
    bool wasOpen = false;
    QTimer::singleShot(0, [&] {
        wasOpen = topLevel<QFileDialog>();
        plugin.reset();
    });
    run("./FW_Controller/SaveAssignments");
    EXPECT_TRUE(wasOpen);
    EXPECT_FALSE(plugin);
    EXPECT_FALSE(topLevel<QWidget>());
}

TEST_F(WindowTest, AsksItsOwnHostForHeldKeys) {
    struct Keys final : ModifierGetter {
        explicit Keys(int keys) : keys(keys) {}
        int getModifiers() override { return keys; }
        const int keys;
    };
    const auto enter = [](QWidget* widget) {
        QEvent event(QEvent::Enter);
        QApplication::sendEvent(widget, &event);
    };
    const auto heldKeys = [] {
        ModifierGetter* getter = qobject_cast<kxApplication*>(qApp)->modifierGetter();
        return getter ? getter->getModifiers() : -1;
    };
    standIn::Host otherHost;
    std::unique_ptr<zovPlugin::CPlugin> other(
        zovPlugin::PluginFactory::instance().create(zovPlugin::pluginInstanceName, &otherHost));
    auto* otherEditor = dynamic_cast<ZelkGUI*>(other->queryInterface(zov::InterfaceId::Editor));
    ASSERT_TRUE(otherEditor);
    editor->setModifierGetter(std::make_unique<Keys>(1));
    otherEditor->setModifierGetter(std::make_unique<Keys>(2));
    enter(otherEditor);
    EXPECT_EQ(heldKeys(), 2);
    editor->setModifierGetter(std::make_unique<Keys>(0));  // its view closes
    EXPECT_EQ(heldKeys(), 2);
    editor->setModifierGetter(std::make_unique<Keys>(1));
    enter(editor);
    EXPECT_EQ(heldKeys(), 1);
    other.reset();
    EXPECT_EQ(heldKeys(), 1);
}

TEST_F(WindowTest, SaysThatASessionIsNewer) {
    std::vector<char> state = plugin->getChunk(fourCharCode("chnk"));
    state[16] = 127;  // the version, after marker and name
    EXPECT_TRUE(plugin->setChunk(fourCharCode("chna"), state.data(), static_cast<int>(state.size())));
    EXPECT_FALSE(topLevel<QMessageBox>());
    plugin->idle();
    ASSERT_TRUE(topLevel<QMessageBox>());
    EXPECT_TRUE(topLevel<QMessageBox>()->text().contains("incompatible"));
    QApplication::processEvents();
    EXPECT_FALSE(editor->controller().page());
    plugin.reset();
    EXPECT_FALSE(topLevel<QMessageBox>());
}

TEST_F(WindowTest, AsksForTheContent) {
    const TemporaryHome home;
    static QString chosen;
    chosen = QString::fromStdString(home.path.string());
    Prompts::chooseFolder = [](QWidget*, const QString&, const QString&) { return chosen; };
    editor->reparent(nullptr, 0, 0);
    run("./FW_Controller/ShowMissingContentPage");
    QTest::qWait(50);
    save("MissingContent");
    press("browseButton");
    QTest::qWait(200);
    EXPECT_EQ(editor->controller().pageName(), "EasyPage");
}

}  // namespace
