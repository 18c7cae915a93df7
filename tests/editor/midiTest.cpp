// Controllers in menus and files, and keyboards on the screen.
#include <gtest/gtest.h>

#include <QtCore/QFile>
#include <QtWidgets/QApplication>
#include <QtWidgets/QMenu>

#include "editor/AssignmentFiles.h"
#include "editor/CFenwrightKeyboardController.h"
#include "editor/learnMenu.h"
#include "platform/os/system.h"
#include "tests/editor/User.h"
#include "tests/plugin/StandIn.h"
#include "tests/support/TemporaryHome.h"

namespace {

struct Midi : testing::Test {
    Midi() { seatUser(); }
    void control(int controller, int value) {
        MidiEvent event = midiMessage(0xB0, controller, value);
        plugin.assignments()->midiIn(event);
        plugin.idle();
    }
    // The entries for a parameter, those in brackets disabled; triggers one of them.
    std::string menu(int parameter, const char* chosen = "") {
        QMenu menu;
        QStringList texts;
        if (!fillLearnMenu(menu, *plugin.assignments(), root, parameter)) return "none";
        for (QAction* entry : menu.actions()) {
            texts += entry->isEnabled() ? entry->text() : "(" + entry->text() + ")";
            if (entry->text() == chosen) entry->trigger();
        }
        return texts.join("|").toStdString();
    }

    int count = 0;
    QApplication application{count, nullptr};
    TemporaryHome home;
    const QString folder =
        QString::fromStdString(Os::shellFolder(Os::ShellFolder::ProgramFiles)) + "/Zovantic/Zelk/MIDIAssignments/";
    standIn::Host host;
    standIn::Plugin plugin{&host};
    standIn::Root* root = plugin.root;
};

TEST_F(Midi, LearnsFromAMenu) {
    EXPECT_EQ(menu(400), "none");
    EXPECT_EQ(menu(2, "Learn MIDI CC"), "(Any)||Learn MIDI CC|(Forget MIDI CC)|(Set Min)|(Set Max)|(Invert Range)");
    control(20, 0);
    root->setParameter(2, 0.75f);
    EXPECT_EQ(menu(2, "Set Min"), "(Any)||Learn MIDI CC|Forget MIDI CC 20|Set Min|Set Max|Invert Range");
    root->setParameter(2, 0.25f);
    menu(2, "Set Max");
    host.log.take();
    control(20, 0);
    menu(2, "Invert Range");
    control(20, 0);
    EXPECT_EQ(host.log.take(), "value 2 0.75, value -1 0, value 2 0.25");
    menu(2, "Forget MIDI CC 20");
    EXPECT_FALSE(plugin.assignments()->find(root, 2));
}

TEST_F(Midi, KeepsControllersForTheNextInstance) {
    const auto controllerOf = [](standIn::Plugin& plugin, int parameter) {
        const auto found = plugin.assignments()->find(plugin.root, parameter);
        return found ? found->controller : -1;
    };
    AssignmentFiles files(*plugin.assignments());
    files.saveLast();
    EXPECT_FALSE(QFile::exists(folder + "Last.zovMIDI"));  // nothing has changed
    menu(2, "Learn MIDI CC");
    control(20, 0);
    files.saveLast();

    standIn::Plugin next(nullptr);
    AssignmentFiles nextFiles(*next.assignments());
    EXPECT_EQ(controllerOf(next, 2), 20);
    EXPECT_FALSE(next.assignments()->changed());
    user.file = folder + "Mine";
    nextFiles.save(nullptr);
    nextFiles.reset();
    EXPECT_EQ(controllerOf(next, 2), -1);
    EXPECT_EQ(controllerOf(next, 4), 7);

    user.file += ".zovMIDI";
    nextFiles.load(nullptr);
    EXPECT_EQ(controllerOf(next, 2), 20);
    QFile damaged(user.file);
    damaged.resize(20);
    nextFiles.load(nullptr);
    EXPECT_EQ(controllerOf(next, 2), 20);
    QFile::copy(folder + "Last.zovMIDI", folder + "Default.zovMIDI");
    nextFiles.reset();
    EXPECT_EQ(controllerOf(next, 2), 20);
}

TEST_F(Midi, PlaysFromTheScreen) {
    struct Target : zovPlugin::IDSPAsyncMidiInterface {
        bool send(const std::uint8_t* bytes) override {
            log.write("%02x %d %d", bytes[0], bytes[1], bytes[2]);
            return true;
        }
        standIn::Log log;
    } target;
    Zov::N4::HeldNotes held;
    QWidget editor;
    auto* keyboard = new kxKeyboardDisplay(&editor);
    CFenwrightKeyboardController controller(target, held);
    controller.attach(editor);
    emit keyboard->noteOn(60, 100);
    emit keyboard->noteOff(60);
    emit keyboard->noteOn(61, 90);
    controller.detach();  // the page goes while a key is down
    emit keyboard->noteOn(62, 90);
    EXPECT_EQ(target.log.take(), "90 60 100, 80 60 64, 90 61 90, 80 61 64");
    controller.movePitchWheel(0.5);
    controller.moveModWheel(1);
    EXPECT_EQ(target.log.take(), "e0 0 63, b0 1 127");
}

}  // namespace
