#include "kxQtGUI/kxContextMenu.h"

#include <QPainter>
#include <QStyleOption>
#include <QTextOption>
#include <algorithm>
#include <cstdio>
#include <iterator>

#include "kxQtGUI/kxStyle.h"

namespace {

const QColor black(0, 0, 0), white(255, 255, 255), grey(120, 120, 120), dark(80, 80, 80);
const MenuColours light{white, grey, black, {0, 0, 0, 128}, dark};
const MenuColours schemes[] = {
    // by style number
    {},
    {black, grey, {155, 223, 17}, grey, dark},
    light,
    {black, {69, 162, 56}, {69, 162, 56}, {69, 162, 56, 128}, dark},
    light,
    {black, black, {82, 184, 255}, black, dark},
    light,
    {{210, 210, 210}, grey, black, {0, 0, 0, 128}, grey},
    {black, {0, 223, 201}, {0, 223, 201}, {0, 223, 201, 128}, dark},
    {black, black, {2, 193, 235}, black, dark},
};

}  // namespace

kxContextMenu::kxContextMenu(const QString& title, QWidget* parent, int menuStyle)
    : QMenu(title, parent), menuStyle_(menuStyle) {
    if (menuStyle > 0 && menuStyle < static_cast<int>(std::size(schemes))) colours = schemes[menuStyle];
    applyColorScheme();
}

kxContextMenu::~kxContextMenu() {
    for (const QPointer<QMenu>& menu : subMenus_) delete menu;
    hide();
    if (!parent()) std::puts("kxContextMenu has no parent");
}

void kxContextMenu::applyColorScheme() {
    setStyle(kxStyle::instance());
    QPalette palette;
    const QBrush none{QPixmap()};  // paints nothing
    for (const auto role : {QPalette::Light, QPalette::Dark, QPalette::Midlight, QPalette::Mid, QPalette::Shadow,
                            QPalette::Base, QPalette::AlternateBase})
        palette.setBrush(role, none);
    palette.setBrush(QPalette::Button, colours.background);
    palette.setBrush(QPalette::Highlight, colours.text);
    palette.setBrush(QPalette::Active, QPalette::HighlightedText, colours.background);
    for (const auto role : {QPalette::ButtonText, QPalette::WindowText, QPalette::Text}) {
        palette.setBrush(role, colours.disabled);
        palette.setBrush(QPalette::Active, role, colours.text);
    }
    for (const auto group : {QPalette::Disabled, QPalette::Inactive})
        palette.setBrush(group, QPalette::Light, colours.disabled);
    setPalette(palette);
    setFont(QFont("Arial", 8));
    setWindowOpacity(0.9);
}

void kxContextMenu::setMinimumMenuWidth(int width) {
    minimumMenuWidth_ = width;
    setMinimumWidth(width);
}

void kxContextMenu::showEvent(QShowEvent* event) {
    itemRegion_ = {};
    QMenu::showEvent(event);
}

bool kxContextMenu::drawMenuFrame(const QStyleOption& option, QPainter& painter) {
    painter.save();
    painter.setClipRegion(QRegion(option.rect) - itemRegion_);
    painter.fillRect(option.rect, colours.background);
    painter.setPen(colours.frame);
    painter.drawRect(option.rect.adjusted(0, 0, -1, -1));
    painter.restore();
    return true;
}

bool kxContextMenu::drawMenuItem(const QStyleOptionMenuItem& option, QPainter& painter) {
    const QRect& area = option.rect;
    const int middle = area.top() + area.height() / 2;
    itemRegion_ += area;
    if (option.menuItemType == QStyleOptionMenuItem::Separator) {
        painter.fillRect(area, colours.background);
        painter.setPen(colours.separator);
        painter.drawLine(area.left() + 5, middle, area.right() - 9, middle);
        return true;
    }
    const bool opensMenu = option.menuItemType == QStyleOptionMenuItem::SubMenu;
    if (!opensMenu && option.menuItemType != QStyleOptionMenuItem::Normal) return false;

    painter.save();
    const QPalette& palette = option.palette;
    QColor ink = palette.color(QPalette::ButtonText);
    QPalette::ColorRole ground = QPalette::Button;
    if (!(option.state & QStyle::State_Enabled)) {
        ink = palette.color(QPalette::Disabled, QPalette::ButtonText);
    } else if (option.state & QStyle::State_Selected) {
        ink = palette.color(QPalette::HighlightedText);
        ground = QPalette::Highlight;
    }
    painter.fillRect(area, palette.brush(ground));
    painter.setPen(ink);

    if (option.checkType != QStyleOptionMenuItem::NotCheckable) {
        const QRect box(area.left() + 5, area.top() + 1, 10, 10);
        painter.drawLine(box.left() + 1, box.top(), box.right() - 1, box.top());
        painter.drawLine(box.left() + 1, box.bottom(), box.right() - 1, box.bottom());
        painter.drawLine(box.left(), box.top() + 1, box.left(), box.bottom() - 1);
        painter.drawLine(box.right(), box.top() + 1, box.right(), box.bottom() - 1);
        if (option.checked) {
            painter.setRenderHint(QPainter::Antialiasing);
            painter.drawLine(box.left() + 1, box.top() + 1, box.right(), box.bottom());
            painter.drawLine(box.right(), box.top() + 1, box.left() + 1, box.bottom());
            painter.setRenderHint(QPainter::Antialiasing, false);
        }
        QColor faint = ink;
        faint.setAlpha(128);
        painter.setPen(faint);
        for (const QPoint& corner : {box.topLeft(), box.topRight(), box.bottomRight(), box.bottomLeft()})
            painter.drawPoint(corner);
        painter.setPen(ink);
    }
    const QRect textArea = area.adjusted(option.menuHasCheckableItems ? 20 : 5, 0, -5, 0);
    painter.drawText(QStyle::visualRect(option.direction, area, textArea), option.text, QTextOption());

    if (opensMenu) {
        const int lengths[] = {1, 2, 3, 2, 1};  // of the arrow's rows
        for (int i = 0; i < 5; ++i)
            painter.drawLine(area.right() - 8, middle - 3 + i, area.right() - 8 + lengths[i], middle - 3 + i);
    }
    painter.restore();
    return true;
}

QSize kxContextMenu::menuItemSize(const QStyleOptionMenuItem& option, QSize contents) {
    const bool opensMenu = option.menuItemType == QStyleOptionMenuItem::SubMenu;
    if (!opensMenu && option.menuItemType != QStyleOptionMenuItem::Normal) return {};
    // Qt leaves out each "&".
    const int text = std::max(contents.width(), fontMetrics().size(Qt::TextSingleLine, option.text).width());
    const int width = text + (opensMenu ? 20 : 10) + (option.menuHasCheckableItems ? 15 : 0);
    return {std::max(width, minimumMenuWidth_), fontMetrics().height()};
}
