// Forms in the running product: every control does something, and every text can be read.
#include <QtCore/QFile>
#include <QtGui/QPainter>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLabel>

#include "kxQtGUI/Action.h"
#include "synth/dataKeys.h"
#include "tests/editor/EditorFixture.h"

namespace {

constexpr int menuMargins = 15;  // both sides and the mark in the corner
const char* const pageButtons[] = {"EasyPageButton", "MainPageButton", "WavePageButton", "SetupPageButton"};

struct BoundFormsTest : EditorTest {
    bool binds(QWidget* widget, const std::string& part) {
        const auto has = [&](const char* signal) { return widget->metaObject()->indexOfSignal(signal) >= 0; };
        if (dynamic_cast<Action*>(zov::findAttribute(editor->router().root(), part))) return has("clicked()");
        return editor->dispatcher().connectTarget(widget, part);
    }
};

// The pixels that a label's letters need, in the coordinates of its parent.
QRect inkOf(const QLabel& label) {
    constexpr int margin = 50;
    QImage image(label.size() + QSize(2, 2) * margin, QImage::Format_Alpha8);
    image.fill(0);
    QPainter painter(&image);
    painter.setFont(label.font());
    painter.drawText(label.rect().translated(margin, margin), int(label.alignment()) | Qt::TextDontClip, label.text());
    painter.end();
    QRect ink;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            if (image.constScanLine(y)[x] > 64) ink |= QRect(x, y, 1, 1);
    return ink.translated(label.pos() - QPoint(margin, margin));
}

}  // namespace

TEST_F(BoundFormsTest, EveryPartOfEveryTargetBinds) {
    for (const char* page : pageButtons) {
        press(page);
        for (QWidget* widget : editor->findChildren<QWidget*>()) {
            const QString name = widget->objectName();
            for (const QString& part : widget->property("target").toString().split('|', Qt::SkipEmptyParts)) {
                EXPECT_TRUE(binds(widget, part.toStdString())) << name.toStdString() << ": " << part.toStdString();
                EXPECT_TRUE(!part.endsWith("/ShowInfo") || QFile::exists(":/txt/" + name + ".txt"))
                    << name.toStdString();
            }
        }
    }
}

TEST_F(BoundFormsTest, CaptionsAreWhole) {
    QStringList faults;
    for (const char* page : pageButtons) {
        press(page);
        for (QLabel* label : editor->findChildren<QLabel*>()) {
            if (!label->isVisibleTo(editor) || label->text().isEmpty()) continue;
            const QRect ink = inkOf(*label);
            if (!(label->geometry() & label->parentWidget()->rect()).contains(ink))
                faults += label->objectName() + " is cut";
            const QObjectList& siblings = label->parentWidget()->children();
            for (int i = siblings.indexOf(label) + 1; i < siblings.size(); ++i) {
                auto* above = qobject_cast<QWidget*>(siblings[i]);
                if (above && above->isVisibleTo(editor) && !qobject_cast<QLabel*>(above) &&
                    above->geometry().intersects(ink))
                    faults += label->objectName() + " lies below " + above->objectName();
            }
        }
        for (QComboBox* menu : editor->findChildren<QComboBox*>())
            for (int i = 0; i < menu->count() && menu->isVisibleTo(editor); ++i)
                if (menu->fontMetrics().tightBoundingRect(menu->itemText(i)).width() > menu->width() - menuMargins)
                    faults += menu->objectName() + " is too narrow for " + menu->itemText(i);
    }
    EXPECT_EQ(faults.join('\n').toStdString(), "");
}

// What no widget has painted shows up in a colour that the skin doesn't have.
TEST_F(BoundFormsTest, PagesCoverTheWholeWindow) {
    const char* const modules[] = {"Blur",     "Wave",   "None",     "Double Wave", "Comb Filter",
                                   "Organ II", "Phrase", "Repeater", "Band EQ",     "5 Sines"};
    for (int slot = 0; slot < 10; ++slot)
        root->setData(ZelkRootData::SetShaper + slot, modules[slot], static_cast<int>(strlen(modules[slot])) + 1);
    for (const std::int32_t corner : {0, 2}) root->setData(ZelkRootData::StoreCorner, &corner, sizeof corner);
    for (const std::array<float, 2> point : {std::array{0.1f, 0.2f}, {0.3f, 0.8f}, {0.6f, 0.5f}, {0.9f, 0.9f}})
        root->setData(ZelkRootData::AppendPoint, &point, sizeof point);

    ChildPainter::unpainted = QColor(1, 254, 3);
    const auto check = [&](const char* name) {
        const QImage picture = editor->grab().toImage().convertToFormat(QImage::Format_RGB32);
        int unpainted = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x) unpainted += picture.pixel(x, y) == ChildPainter::unpainted.rgb();
        EXPECT_EQ(unpainted, 0) << name;
        save(name);
    };
    tick();
    if (std::getenv("PICTURES")) QTest::qWait(4000);  // the header shows the product's name first
    for (const char* page : pageButtons) {
        press(page);
        tick();
        if (std::getenv("PICTURES")) QTest::qWait(1000);
        check(page);
    }
    press("MainPageButton");
    press("SpecDistInfo");
    check("Help");
    ChildPainter::unpainted = {};
}
