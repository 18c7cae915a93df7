// Pop-up menus in the product family's colours.
#pragma once

#include <QMenu>
#include <QPointer>
#include <QRegion>
#include <QVector>

class QStyleOption;
class QStyleOptionMenuItem;

struct MenuColours {
    QColor background{0, 0, 0};  // also the text of the selected item
    QColor frame{120, 120, 120};
    QColor text{155, 223, 17};  // also the ground of the selected item
    QColor separator{255, 255, 255, 128};
    QColor disabled{80, 80, 80};
};

// What a menu with a look of its own offers to the style.
class kxMenuInfo {
public:
    virtual ~kxMenuInfo() = default;
    virtual bool drawMenuFrame(const QStyleOption&, QPainter&) { return false; }         // false: the style draws it
    virtual bool drawMenuItem(const QStyleOptionMenuItem&, QPainter&) { return false; }  // false: nothing is drawn
    virtual QSize menuItemSize(const QStyleOptionMenuItem&, QSize) { return QSize(); }   // invalid: the style's size

    MenuColours colours;  // call applyColorScheme() after a change
};

class kxContextMenu : public QMenu, public kxMenuInfo {
    Q_OBJECT
public:
    // A style number 1..9 stands for one product's colours (see the names below); any other gives the default ones.
    explicit kxContextMenu(QWidget* parent = nullptr, int menuStyle = 0) : kxContextMenu({}, parent, menuStyle) {}
    explicit kxContextMenu(const QString& title, QWidget* parent = nullptr, int menuStyle = 0);
    ~kxContextMenu() override;

    int menuStyle() const { return menuStyle_; }
    void applyColorScheme();
    virtual void setMinimumMenuWidth(int width);
    void own(QMenu* subMenu) { subMenus_ += subMenu; }  // deleted with this menu

    bool drawMenuFrame(const QStyleOption& option, QPainter& painter) override;
    bool drawMenuItem(const QStyleOptionMenuItem& option, QPainter& painter) override;
    QSize menuItemSize(const QStyleOptionMenuItem& option, QSize contents) override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    const int menuStyle_;
    QVector<QPointer<QMenu>> subMenus_;
    QRegion itemRegion_;  // what the items cover since the menu opened; the frame fills the rest
    int minimumMenuWidth_ = 0;
};

template <int Style>
class StyledMenu : public kxContextMenu {
public:
    explicit StyledMenu(QWidget* parent = nullptr) : kxContextMenu(parent, Style) {}
    explicit StyledMenu(const QString& title, QWidget* parent = nullptr) : kxContextMenu(title, parent, Style) {}
};
using CFenwrightContextMenu = StyledMenu<1>;
using DravinMenu = StyledMenu<2>;
using OstralMenu = StyledMenu<3>;
using KestleMenu = StyledMenu<4>;
using ZelkMenu = StyledMenu<5>;
using QuentaMenu = StyledMenu<6>;
using HalvexMenu = StyledMenu<7>;
using TulloMenu = StyledMenu<8>;
using QuillanMenu = StyledMenu<9>;
