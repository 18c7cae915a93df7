#include "kxQtGUI/kxApplication.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QHelpEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QMouseEvent>
#include <QThread>

#include "framework/plugin.h"
#include "kxQtGUI/makerFolders.h"
#include "platform/os/desktop.h"
#include "platform/os/system.h"
#include "tests/kxQtGUI/pictures.h"

namespace {

class Receiver : public QWidget {
public:
    using QWidget::QWidget;
    QString log;
    bool event(QEvent* event) override {
        const auto* mouse = dynamic_cast<QMouseEvent*>(event);
        const bool withAlt = mouse && mouse->modifiers() & Qt::AltModifier;
        switch (event->type()) {
            case QEvent::MouseButtonPress: log += withAlt ? "press+alt " : "press "; break;
            case QEvent::MouseButtonRelease: log += "release "; break;
            case QEvent::KeyPress: log += "key "; break;
            case QEvent::ToolTip: log += "tip "; break;
            default: return QWidget::event(event);
        }
        event->accept();
        return true;
    }
};

void click(QWidget& widget, QEvent::Type type, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
    const bool presses = type == QEvent::MouseButtonPress;
    QMouseEvent event(type, QPoint(3, 4), Qt::LeftButton, presses ? Qt::LeftButton : Qt::NoButton, modifiers);
    QApplication::sendEvent(&widget, &event);
}

bool press(QWidget& widget, int key) {
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier);
    return QApplication::sendEvent(&widget, &event);
}

}  // namespace

TEST(kxApplication, LeavesAutomationClicksToTheHost) {
    struct Getter : ModifierGetter {
        int getModifiers() override { return modifiers; }
        int modifiers = 0;
    } getter;
    auto& application = *static_cast<kxApplication*>(qApp);
    application.setModifierGetter(&getter);
    Receiver widget, other;
    QString requests;
    const auto connection =
        QObject::connect(&application, &kxApplication::requestAutomationAt, [&](QWidget* at, QPoint pos) {
            requests += at == &widget ? QString("%1,%2 ").arg(pos.x()).arg(pos.y()) : "? ";
        });
    click(widget, QEvent::MouseButtonPress, Qt::ControlModifier);
    click(widget, QEvent::MouseButtonRelease, Qt::ControlModifier);
    EXPECT_EQ(widget.log, "press release ") << "the widget has it too";
    getter.modifiers = 2;
    click(widget, QEvent::MouseButtonPress, Qt::ControlModifier);
    click(widget, QEvent::MouseButtonRelease);
    EXPECT_EQ(widget.log, "press release release ");
    EXPECT_EQ(requests, "3,4 3,4 ");
    click(widget, QEvent::MouseButtonPress, Qt::ControlModifier);
    click(other, QEvent::MouseButtonRelease);
    click(widget, QEvent::MouseButtonRelease);
    EXPECT_EQ(requests, "3,4 3,4 ");
    application.setModifierGetter(nullptr);
    QObject::disconnect(connection);
}

TEST(kxApplication, AddsTheAltKeyThatHostsKeepBack) {
    const auto real = Os::pressedModifiers;
    Os::pressedModifiers = [] { return Qt::KeyboardModifiers(Qt::AltModifier); };
    Receiver widget;
    click(widget, QEvent::MouseButtonPress);
    click(widget, QEvent::MouseButtonPress, Qt::AltModifier);
    EXPECT_EQ(widget.log, "press+alt press+alt ");
    Os::pressedModifiers = real;
}

TEST(kxApplication, SendsKeysToTheListThatWasClicked) {
    QWidget window;
    Receiver widget(&window);
    QListWidget list(&window);
    QLineEdit edit(&window);
    list.addItems({"a", "b", "c", "d"});
    list.setCurrentRow(0);
    window.show();
    QApplication::setActiveWindow(&window);

    press(widget, Qt::Key_Down);
    press(widget, Qt::Key_Down);
    EXPECT_EQ(widget.log, "key ") << "hosts send some keys twice";
    click(*list.viewport(), QEvent::MouseButtonPress);
    click(*list.viewport(), QEvent::MouseButtonRelease);
    list.setCurrentRow(0);
    QThread::msleep(12);
    press(widget, Qt::Key_Down);
    EXPECT_EQ(list.currentRow(), 1);
    QThread::msleep(12);
    press(edit, Qt::Key_Down);
    EXPECT_EQ(list.currentRow(), 1);
    click(widget, QEvent::MouseButtonPress);
    QThread::msleep(12);
    press(widget, Qt::Key_Down);
    EXPECT_EQ(list.currentRow(), 1);
    EXPECT_EQ(widget.log, "key press key ");

    window.hide();
    window.setWindowModality(Qt::ApplicationModal);
    window.show();
    QApplication::setActiveWindow(&window);
    click(*list.viewport(), QEvent::MouseButtonPress);
    list.setCurrentRow(1);
    QThread::msleep(12);
    press(widget, Qt::Key_Down);
    EXPECT_EQ(list.currentRow(), 1) << "in a dialog the focus decides";
    EXPECT_EQ(widget.log, "key press key key ");

    window.hide();
    QApplication::setActiveWindow(nullptr);
    EXPECT_FALSE(press(widget, Qt::Key_A)) << "the host may have it";
}

TEST(kxApplication, HidesToolTips) {
    Receiver widget;
    QHelpEvent event(QEvent::ToolTip, {}, {});
    for (const bool show : {false, true}) {
        kxApplication::setShowToolTips(show);
        QApplication::sendEvent(&widget, &event);
        EXPECT_EQ(widget.log, show ? "tip " : "");
    }
}

TEST(makerFolders, PreferWhatExists) {
    EXPECT_EQ(joinFolderPath("", "b"), "b");
    EXPECT_EQ(joinFolderPath("a", "b"), "a" + QString(QDir::separator()) + "b");
    const QByteArray root = qgetenv("ZELK_ROOT");
    qunsetenv("ZELK_ROOT");  // it would stand for every place
    const QString first = makerFolderPath(MakerFolder::ProductInstalled, "Zelk");
    EXPECT_EQ(first, QString::fromStdString(Os::shellFolder(Os::ShellFolder::ProgramFilesX86)) + "/Zovantic/Zelk");
    const QString later = QString::fromStdString(Os::shellFolder(Os::ShellFolder::AppData)) + "/Zovantic/Zelk";
    ASSERT_TRUE(QDir().mkpath(later));
    EXPECT_EQ(makerFolderPath(MakerFolder::ProductInstalled, "Zelk"), later);
    EXPECT_TRUE(makerFolderPath(MakerFolder::SharedData, "Zelk", "Presets").endsWith("/Zovantic/Zelk/Presets"));
    qputenv("ZELK_ROOT", root);
}
