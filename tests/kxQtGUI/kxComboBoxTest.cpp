#include "kxQtGUI/kxComboBox.h"

#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QMouseEvent>
#include <QWheelEvent>

#include "framework/kxDSP.h"
#include "kxQtGUI/Dispatcher.h"
#include "tests/kxQtGUI/pictures.h"

namespace {

kxParameterTypeString waves("Sine||Saw|Noise");  // the second step has no name
const kxParameterTypeInt octaves(-2, 4);
const ParameterRecord parameters[] = {{0, "Wave", 0, 0, "Wave", &waves}, {1, "Octave", 0, 0.5f, "Octave", &octaves}};

class Node : public kxDSP {
public:
    Node() : kxDSP(nullptr, nullptr) { setParameterTable(parameters, 2, 2); }
};

QStringList items(const QComboBox& box) {
    QStringList texts;
    for (int i = 0; i < box.count(); ++i) texts += box.itemText(i);
    return texts;
}

}  // namespace

TEST(kxComboBox, OffersTheStepsOfItsParameter) {
    auto node = std::make_unique<Node>();
    Dispatcher dispatcher(node.get());
    QWidget editor;
    editor.setProperty("dispatcher", QVariant::fromValue<void*>(&dispatcher));
    kxComboBox box(&editor);
    node->setParameter(0, waves.valueOfStep(2));
    box.setProperty("target", "Wave");
    EXPECT_EQ(items(box), (QStringList{"Sine", "Saw", "Noise"}));
    EXPECT_EQ(box.currentText(), "Saw");
    emit box.activated(2);
    EXPECT_EQ(node->getParameter(0), 1) << "the entry that was picked, whatever lacks a name before it";
    EXPECT_EQ(box.currentText(), "Noise");
    node->setParameter(0, 0);
    EXPECT_EQ(box.currentText(), "Sine");

    waves.setValueNames("Tri|Square");
    node->setParameter(0, 1);
    EXPECT_EQ(items(box), (QStringList{"Tri", "Square"}));
    box.setProperty("target", "Octave");
    EXPECT_EQ(items(box), (QStringList{"-2", "-1", "0", "1", "2"}));
    EXPECT_EQ(box.currentText(), "0");
    node.reset();
    emit box.activated(0);
    box.setValue(1);
}

TEST(kxComboBox, OpensItsList) {
    kxComboBox box;
    int opened = 0, menus = 0;
    QObject::connect(&box, &kxComboBox::clicked, [&] { ++opened; });
    QObject::connect(&box, &kxComboBox::contextMenuRequested, [&] { ++menus; });
    box.resize(40, 18);
    box.show();
    box.showPopup();
    EXPECT_EQ(opened, 0) << "nothing to show";
    box.addItems({"One", "A name that is much longer than the box"});
    QFont small("Arial", 7);
    box.setListBoxFont(small);
    QMouseEvent right(QEvent::MouseButtonPress, QPoint(5, 5), Qt::RightButton, Qt::RightButton, {});
    QApplication::sendEvent(&box, &right);
    EXPECT_FALSE(box.view()->isVisible());
    box.showPopup();
    EXPECT_EQ(opened, 1);
    EXPECT_TRUE(box.view()->isVisible());
    EXPECT_EQ(box.listBoxFont().pointSize(), 7);
    EXPECT_GT(box.view()->width(), 100);
    if (const char* folder = std::getenv("PICTURES")) box.view()->window()->grab().save(QString(folder) + "/popup.png");
    box.hidePopup();
    EXPECT_FALSE(box.view()->isVisible());
}

TEST(kxComboBox, StepsOnceForEachNotchOfTheWheel) {
    kxComboBox box;
    box.addItems({"1", "2", "3", "4", "5"});
    const auto turn = [&](int times, int units) {
        for (int i = 0; i < times; ++i) {
            QWheelEvent event({}, {}, {}, {0, units}, {}, {}, Qt::NoScrollPhase, false);
            QApplication::sendEvent(&box, &event);
        }
        return box.currentIndex();
    };
    EXPECT_EQ(turn(1, -120), 1);
    EXPECT_EQ(turn(10, -12), 2) << "as a touchpad sends it";
    EXPECT_EQ(turn(10, 12), 1);
    EXPECT_EQ(turn(1, -240), 3) << "as a fast wheel sends it";
    EXPECT_EQ(turn(1, -360), 4);
}
