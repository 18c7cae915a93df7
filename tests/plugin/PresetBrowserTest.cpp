#include <gtest/gtest.h>

#include <QtCore/QDir>
#include <QtCore/QFile>
#include <QtWidgets/QApplication>
#include <thread>

#include "kxQtGUI/kxContextMenu.h"
#include "platform/os/system.h"
#include "plugin/PresetBrowser.h"
#include "plugin/PresetPrograms.h"
#include "tests/support/TemporaryHome.h"

namespace {

struct Presets : testing::Test, PresetPrograms {
    void make(const char* files) {
        for (const QString& file : QString(files).split('|')) {
            QDir().mkpath(QFileInfo(folder + file).path());
            QFile(folder + file).open(QIODevice::WriteOnly);
        }
        browser = std::make_unique<PresetBrowser>("Zelk", ".tfx", QStringList(""), "Presets");
        QObject::connect(browser.get(), &PresetBrowser::loadItem,
                         [this](int, const QString& path, int) { loaded = path.toStdString(); });
    }
    std::string list() const {
        QStringList paths;
        for (int i = 0; i < browser->itemCount(); ++i) paths += browser->itemPath(i);
        return paths.join('|').toStdString();
    }
    std::string next() {
        browser->nextPatch(0, 1);
        return loaded;
    }
    std::string previous() {
        browser->previousPatch(0, 1);
        return loaded;
    }
    std::string file(const QString& path) const {
        EXPECT_TRUE(path.isEmpty() || path.startsWith(folder));
        return path.mid(folder.size()).toStdString();
    }
    std::string loadedFile() const { return file(browser->findItemPath(QString::fromStdString(loaded))); }
    PresetBrowser& presetBrowser() override { return *browser; }

    int count = 0;
    QApplication application{count, nullptr};
    TemporaryHome home;
    const QString folder =
        QString::fromStdString(Os::shellFolder(Os::ShellFolder::ProgramFiles)) + "/Zovantic/Zelk/Presets/";
    std::unique_ptr<PresetBrowser> browser;
    std::string loaded;
};

TEST_F(Presets, AreListedFoldersFirst) {
    make("C.tfx|a.tfx|B.TFX|readme.txt|.hidden.tfx|Vol. 2/Bass 1.2.tfx|1/2/3/4/In.tfx|1/2/3/4/5/Out.tfx");
    EXPECT_EQ(list(), "1/2/3/4/In|Vol/Bass 1|C|a");
    EXPECT_EQ(browser->indexOfName("c"), 2);
    EXPECT_EQ(browser->indexOfName("none"), 0);
}

TEST_F(Presets, AreListedOnceWhateverLinksThereAre) {
    make("Pads/a.tfx|../Elsewhere/b.tfx|../c.tfx");
    for (const auto& [link, target] : {std::pair("Again", "Pads"),
                                       {"Here", "."},
                                       {"Up", ".."},
                                       {"All", "/"},
                                       {"Mine", "../Elsewhere"},
                                       {"Mine too", "../Elsewhere"}})
        ASSERT_TRUE(QFile::link(target, folder + link));
    browser->rescan();
    EXPECT_EQ(list(), "Mine/b|Pads/a");
}

TEST_F(Presets, AreSteppedThroughInARing) {
    make("A.tfx|B.tfx|C.tfx");
    EXPECT_EQ(previous(), "C.tfx");
    browser->setCurrentItem(0, "C");
    EXPECT_EQ(next(), "A.tfx");
    EXPECT_EQ(next(), "B.tfx");
    browser->setCurrentItem(0, "gone");
    EXPECT_EQ(next(), "A.tfx");
    EXPECT_FALSE(browser->loadPatchByIndex(3));
    EXPECT_EQ(loaded, "A.tfx");

    QFile(folder + "A2.tfx").open(QIODevice::WriteOnly);
    browser->setOutdated();
    EXPECT_EQ(next(), "A2.tfx");
}

TEST_F(Presets, AreFoundWhateverDotsTheyHave) {
    make("Vol. 2/Bass 1.2.tfx|Vol. 2/Bass 1.5.tfx|Vol. 2/Bass 1.tfx|Vol. 2/Deep.tfx");
    std::string files;
    for (int i = 0; i < 4; ++i) {
        next();
        files += loadedFile() + "|";
        browser->setCurrentItem(0, QString::fromStdString(loadedFile()).chopped(4));  // as the synth tells it
        EXPECT_EQ(file(browser->currentItemPath()), loadedFile());
    }
    EXPECT_EQ(files, "Vol. 2/Bass 1.2.tfx|Vol. 2/Bass 1.5.tfx|Vol. 2/Bass 1.tfx|Vol. 2/Deep.tfx|");

    browser->setCurrentItem(0, "User/Vol. 2/Bass 1.5");  // as it is called once saved
    browser->rescan();
    EXPECT_EQ(file(browser->currentItemPath()), "Vol. 2/Bass 1.5.tfx");
    next();
    EXPECT_EQ(loadedFile(), "Vol. 2/Bass 1.tfx");
}

// Sessions from before hold names as menus show them, or "User/" before a name that now lies there too.
TEST_F(Presets, AreCertainOnlyIfTheirNameMeansNoOther) {
    make("User/Bass.tfx|Vol. 1/Deep.tfx|Vol. 2/Deep.tfx|Bass.tfx|Lead 1.1.tfx|Lead 1.tfx|Pad 1.2.tfx");
    const QString names[] = {"User/Bass", "Vol. 1/Deep", "Vol. 2/Deep", "Bass", "Lead 1.1", "Lead 1", "Pad 1.2"};
    for (const QString& name : names)
        for (const bool saved : {false, true}) {
            browser->setCurrentItem(0, browser->nameToKeep(folder + name + ".tfx", saved));
            EXPECT_TRUE(browser->isCurrentItemCertain()) << name.toStdString() << saved;
            EXPECT_EQ(file(browser->currentItemPath()), name.toStdString() + ".tfx") << saved;
        }
    for (const char* name : {"User/Bass", "Vol/Deep", "Lead 1", "Pad 1", "Gone"}) {
        browser->setCurrentItem(0, name);
        EXPECT_FALSE(browser->isCurrentItemCertain()) << name;
    }
    browser->setCurrentItem(0, "Vol/Deep");
    next();
    EXPECT_EQ(loadedFile(), "Vol. 2/Deep.tfx");
}

TEST_F(Presets, LeadNowhereElse) {
    make("A.tfx");
    EXPECT_EQ(file(browser->currentItemPath()), "");
    for (const char* path : {"../../Secret", "Bass/../../Secret", "..\\Secret"}) {
        browser->setCurrentItem(0, path);
        EXPECT_EQ(file(browser->currentItemPath()), "") << path;
    }
    browser->setCurrentItem(0, "Gone..");
    EXPECT_EQ(file(browser->currentItemPath()), "Gone...tfx");
}

TEST_F(Presets, FillAMenu) {
    make("Bass/Deep/A.tfx|Bass/B.tfx|Bass/Lead 1.0.tfx|Bass/Lead 1.1.tfx|C.2.tfx|Vol. 1/D.tfx|Vol. 2/D.tfx");
    browser->setCurrentItem(0, "Bass/B");
    ZelkMenu menu;
    for (int opened = 0; opened < 2; ++opened) {
        menu.clear();
        ASSERT_TRUE(browser->attachMenu(&menu, 0, 1));
    }
    const auto text = [](const auto& self, const QMenu& menu) -> QString {
        QString result;
        for (const QAction* action : menu.actions()) {
            result += (action->isChecked() ? "*" : "") + action->text();
            result += action->menu() ? "(" + self(self, *action->menu()) + ") " : " ";
        }
        return result.trimmed();
    };
    EXPECT_EQ(text(text, menu).toStdString(), "*Bass(Deep(A) *B Lead 1.0 Lead 1.1) Vol(Vol. 1/D Vol. 2/D) C");
    QAction* chosen = menu.actions().first()->menu()->actions().first()->menu()->actions().first();
    chosen->trigger();
    EXPECT_EQ(loaded, "Bass/Deep/A.tfx");
}

TEST_F(Presets, AreProgramsOfTheHost) {
    make("A.tfx|B.tfx|Sub/Clavinet.tfx");
    char text[5];
    int length = sizeof text;
    EXPECT_TRUE(getProgramName(0, text, length));
    EXPECT_STREQ(text, "Clav");
    EXPECT_EQ(length, 5);
    EXPECT_TRUE(getProgramName(1, text, length));
    EXPECT_EQ(length, 1);
    EXPECT_FALSE(getProgramName(3, text, length));

    std::atomic<bool> done{false};
    std::string loadedInTime;
    std::thread host([&] {
        setProgram(2);
        loadedInTime = loaded;
        done = true;
    });
    while (!done) QApplication::processEvents();
    host.join();
    EXPECT_EQ(loadedInTime, "B.tfx");
    EXPECT_EQ(getProgram(), 2);
}

}  // namespace
