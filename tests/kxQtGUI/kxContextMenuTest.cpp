#include "kxQtGUI/kxContextMenu.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QStyle>

#include "kxQtGUI/kxFrame.h"
#include "tests/kxQtGUI/pictures.h"

namespace {

template <typename Condition>
int countIf(const QImage& image, const QRect& area, Condition condition) {
    int found = 0;
    for (int y = area.top(); y <= area.bottom(); ++y)
        for (int x = area.left(); x <= area.right(); ++x) found += condition(image.pixelColor(x, y));
    return found;
}
int count(const QImage& image, const QRect& area, QColor colour) {
    return countIf(image, area, [=](const QColor& pixel) { return pixel == colour; });
}

}  // namespace

TEST(kxContextMenu, DrawsItemsInItsColours) {
    ZelkMenu menu;
    const QColor blue(82, 184, 255), black(0, 0, 0);
    const auto isBlue = [](const QColor& pixel) { return pixel.blue() > pixel.red() + 50; };
    QAction* plain = menu.addAction("Plain");
    QAction* chosen = menu.addAction("Chosen");
    QAction* checked = menu.addAction("Checked");
    checked->setCheckable(true);
    checked->setChecked(true);
    QAction* disabled = menu.addAction("Disabled");
    disabled->setEnabled(false);
    menu.addSeparator();
    QAction* opens = menu.addMenu(new ZelkMenu("Opens", &menu));
    menu.popup({0, 0});
    menu.setActiveAction(chosen);
    const QImage image = menu.grab().toImage();
    if (const char* folder = std::getenv("PICTURES")) image.save(QString(folder) + "/menu.png");

    const auto area = [&](QAction* action) { return menu.actionGeometry(action); };
    const auto share = [&](QAction* action, QColor colour) {
        return double(count(image, area(action), colour)) / (area(action).width() * area(action).height());
    };
    EXPECT_GT(share(plain, black), 0.7);
    EXPECT_GT(countIf(image, area(plain), isBlue), 20);
    EXPECT_GT(share(chosen, blue), 0.6);
    EXPECT_LT(share(disabled, black), 0.99);
    EXPECT_EQ(countIf(image, area(disabled), isBlue), 0);
    const QRect box(area(checked).left() + 5, area(checked).top() + 1, 10, 10);
    EXPECT_GE(count(image, box, blue), 32) << "the four edges";
    const QRect arrow(area(opens).right() - 8, area(opens).top(), 8, area(opens).height());
    EXPECT_EQ(count(image, arrow, blue), 2 + 3 + 4 + 3 + 2);
    EXPECT_GE(area(plain).width(), QFontMetrics(menu.font()).horizontalAdvance("Disabled") + 25);

    // Filled anew with less, nothing of the old items is left unpainted.
    menu.hide();
    menu.clear();
    menu.addAction("One");
    menu.setMinimumMenuWidth(200);
    menu.popup({0, 0});
    const QImage refilled = menu.grab().toImage();
    EXPECT_EQ(refilled.width(), 200 + 2 * menu.style()->pixelMetric(QStyle::PM_MenuPanelWidth, nullptr, &menu));
    EXPECT_GT(count(refilled, refilled.rect(), black), 0.9 * refilled.width() * refilled.height());
    menu.hide();
}

TEST(kxContextMenu, HasRoomForWholeNames) {
    for (const char* name : {"Drum & Bass Lead", "Rock & Roll", "Strings & Choir", "R&B", "Pads & Bells 2", "A & B"}) {
        ZelkMenu menu;
        const double text = QFontMetricsF(menu.font()).horizontalAdvance(name);
        EXPECT_GE(menu.actionGeometry(menu.addAction(name)).width(), text + 10) << name;
    }
}

TEST(kxContextMenu, SharesItsMenusWithTheirParents) {
    auto menu = std::make_unique<kxContextMenu>();
    auto* withParent = new kxContextMenu(menu.get());
    auto* without = new kxContextMenu;
    const QPointer<QMenu> alive = without;
    menu->own(withParent);
    menu->own(without);
    auto* deleted = new kxContextMenu;
    menu->own(deleted);
    delete deleted;
    menu.reset();
    EXPECT_FALSE(alive);
}
