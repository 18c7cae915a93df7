// The smaller widgets that forms can place.
#include <gtest/gtest.h>

#include <QApplication>
#include <QKeyEvent>
#include <QWheelEvent>
#include <cmath>

#include "kxQtGUI/kxButtonGroup.h"
#include "kxQtGUI/kxKeyboardDisplay.h"
#include "kxQtGUI/kxLineEdit.h"
#include "kxQtGUI/kxListBox.h"
#include "kxQtGUI/kxPushButton.h"
#include "kxQtGUI/kxRadioButton.h"
#include "kxQtGUI/kxWidgetStack.h"
#include "tests/kxQtGUI/pictures.h"

TEST(kxLineEdit, TurnsTextIntoValues) {
    const double nothing = -100;
    const struct {
        const char* format;
        const char* typed;
        double value;  // emitted
        const char* shown;
    } cases[] = {
        {"%>-60<6d", "0", 1, "0"},
        {"%>-60<6d", "-120", 0.001, "-120"},
        {"%>-60<6d", "loud", nothing, "-6.02"},
        {"%l", "0.25", 0.25, "0.25"},
        {"%l", "2", 1, "2"},
        {"%f", "20", 0, "20"},
        {"%*100l %%", "25 %", 0.25, "25 %"},
        {"%v", "abc", 0.75, "abc"},
        {"%s", "1", nothing, "1"},
    };
    for (const auto& c : cases) {
        kxLineEdit edit;
        double emitted = nothing;
        QString finished;
        QObject::connect(&edit, &kxLineEdit::valueChanged, [&](double value) { emitted = value; });
        QObject::connect(&edit, &kxLineEdit::textEditFinished, [&](const QString& text) { finished = text; });
        QObject::connect(&edit, &kxLineEdit::getValueFromText, [](const QString&, double& value) { value = 0.75; });
        edit.setFormat(c.format);
        edit.setValue(0.5);
        edit.setText(c.typed);
        edit.setModified(true);
        edit.focusLostReturn();
        EXPECT_NEAR(emitted, c.value, 1e-9) << c.format << " " << c.typed;
        EXPECT_EQ(finished, c.shown) << c.format << " " << c.typed;
    }
}

TEST(kxLineEdit, AsksForTheTextOfANewValueAndTellsOfNoChange) {
    kxLineEdit edit;
    QObject::connect(&edit, &kxLineEdit::getValueText, [](QString& text, double x) { text = QString::number(x); });
    QObject::connect(&edit, &kxLineEdit::textChanged, [] { ADD_FAILURE(); });
    edit.setValue(0.25);
    EXPECT_EQ(edit.text(), "0.25");
}

TEST(kxLineEdit, StepsAndCancels) {
    kxLineEdit edit;
    edit.setFormat("%l");
    std::vector<double> emitted;
    QObject::connect(&edit, &kxLineEdit::valueChanged,
                     [&](double value) { emitted.push_back(std::round(value * 1e4) / 1e4); });
    edit.setValue(0.5);
    const auto key = [&](int code, const QString& text = {}, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
        QKeyEvent event(QEvent::KeyPress, code, modifiers, text);
        static_cast<QObject&>(edit).event(&event);
    };
    key(Qt::Key_Up);
    key(Qt::Key_Up, {}, Qt::ControlModifier);
    edit.setSteps(4);
    key(Qt::Key_Down);
    QWheelEvent wheel({}, {}, {}, {0, 120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
    QApplication::sendEvent(&edit, &wheel);
    EXPECT_EQ(emitted, (std::vector<double>{0.51, 0.501, 0.3, 0.52}));

    emitted.clear();
    edit.clear();
    key(Qt::Key_9, "9");
    EXPECT_EQ(edit.text(), "9");
    key(Qt::Key_Escape);
    EXPECT_EQ(edit.text(), "9") << "until the focus goes";
    edit.focusLostReturn();
    EXPECT_EQ(edit.text(), "0.50");
    EXPECT_TRUE(emitted.empty());

    key(Qt::Key_Escape);
    edit.clear();
    key(Qt::Key_1, "1");
    edit.focusLostReturn();
    EXPECT_EQ(emitted, std::vector<double>{1}) << "typed after the escape";
}

TEST(kxButtonGroup, GathersItsButtons) {
    kxButtonGroup group;
    QPushButton plain(&group);
    QRadioButton radio(&group);
    group.show();
    QApplication::processEvents();
    EXPECT_EQ(group.idOf(&plain), -1) << "only radio buttons join by themselves";
    EXPECT_EQ(group.idOf(&radio), 0);

    kxButtonGroup exclusive;
    exclusive.setExclusive(true);
    exclusive.setEmitValue(true);
    auto* first = new QPushButton(&exclusive);
    auto* second = new kxPushButton(&exclusive);
    auto* third = new kxRadioButton(&exclusive);
    for (QAbstractButton* button : std::initializer_list<QAbstractButton*>{first, second, third})
        button->setCheckable(true);
    exclusive.setValue(0.5);
    EXPECT_EQ(exclusive.selectedId(), 1) << "also before it is shown";
    exclusive.show();
    QApplication::processEvents();
    std::vector<double> values;
    QObject::connect(&exclusive, &kxButtonGroup::valueChanged, [&](double value) { values.push_back(value); });
    third->click();
    EXPECT_EQ(values, std::vector<double>{1.0});
    EXPECT_EQ(exclusive.selectedId(), 2);
    for (const auto& [value, id] : {std::pair{0.5, 1}, {0.0, 0}, {0.1, 1}, {1.0, 2}}) {
        exclusive.setValue(value);
        EXPECT_EQ(exclusive.selectedId(), id) << value;
    }
    EXPECT_EQ(third->buttonGroupId(), 2);
    third->setButtonGroupId(7);
    EXPECT_EQ(third->buttonGroupId(), 7);
    delete third;
    exclusive.setButton(7);
    EXPECT_EQ(exclusive.selectedId(), -1);
    const int automatic = exclusive.insert(first, -2);
    EXPECT_EQ(group.insert(&radio, -2), automatic - 1) << "no two groups share an automatic id";
}

TEST(kxWidgetStack, SwitchesItsPages) {
    kxWidgetStack stack;
    EXPECT_EQ(stack.pageName(), "");
    for (int i = 0; i < 3; ++i) stack.addWidget(stack.createPage("page"));
    for (const auto& [page, current] : {std::pair{2, 2}, {5, 2}, {-1, 2}, {1, 1}}) {
        stack.raiseWidget(page);
        EXPECT_EQ(stack.currentIndex(), current) << page;
    }
    for (const auto& [page, current] : {std::pair{3, 0}, {-1, 2}}) {
        stack.setProperty("currentPage", page);
        EXPECT_EQ(stack.currentIndex(), current) << page;
    }
}

TEST(kxKeyboardDisplay, PlaysTheKeysUnderTheMouse) {
    kxKeyboardDisplay keyboard;
    keyboard.resize(360, 50);  // 36 white keys
    std::vector<int> log;
    QObject::connect(&keyboard, &kxKeyboardDisplay::noteOn, [&](int key, int) { log.push_back(key); });
    QObject::connect(&keyboard, &kxKeyboardDisplay::noteOff, [&](int key) { log.push_back(-key); });
    const auto mouse = [&](QEvent::Type type, int x, int y, Qt::MouseButtons held) {
        QMouseEvent event(type, QPoint(x, y), type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton, held, {});
        QApplication::sendEvent(&keyboard, &event);
    };
    mouse(QEvent::MouseButtonPress, 5, 45, Qt::LeftButton);
    mouse(QEvent::MouseMove, 10, 10, Qt::LeftButton);
    mouse(QEvent::MouseMove, 355, 45, Qt::LeftButton);
    mouse(QEvent::MouseButtonRelease, 355, 45, {});
    EXPECT_EQ(log, (std::vector<int>{36, -36, 37, -37, 96, -96}));
    if (const char* folder = std::getenv("PICTURES")) {
        keyboard.setHeld(60, true);
        keyboard.setCurKeyswitch(38);
        keyboard.grab().save(QString(folder) + "/keyboard.png");
    }
    const QImage before = keyboard.grab().toImage();
    keyboard.setHeld(61, true);
    EXPECT_NE(keyboard.grab().toImage(), before);
}

TEST(kxListBox, DrawsItsOwnScrollBars) {
    addPicture("t/slider.png", plainImage(3, 3, 0xffff0000));
    kxListBox list;
    list.resize(100, 100);
    for (int i = 0; i < 50; ++i) list.addItem("item");
    list.setProperty("scrollBarWidth", 500);
    EXPECT_EQ(list.scrollBarWidth, 100);
    list.setProperty("scrollBarWidth", 20);
    list.setProperty(
        "scrollBarSliderData",
        "#OBJECT#RenderData:pixmapAnimation[QString]=t/slider.png;bumpLeft[int]=1;bumpRight[int]=1;bumpTop[int]=1;"
        "bumpBottom[int]=1;");
    const auto red = [&] {
        const QImage image = list.grab().toImage();
        int count = 0;
        for (int y = 0; y < 100; ++y) count += image.pixelColor(92, y) == Qt::red;
        return count;
    };
    list.show();
    EXPECT_EQ(red(), 0);
    list.setProperty("customScrollbar", true);
    if (const char* folder = std::getenv("PICTURES")) list.grab().save(QString(folder) + "/list.png");
    EXPECT_GT(red(), 5);
}
