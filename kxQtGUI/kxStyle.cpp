#include "kxQtGUI/kxStyle.h"

#include <QScrollBar>
#include <QStyleOption>

#include "kxQtGUI/kxContextMenu.h"
#include "kxQtGUI/kxScrollbarInfo.h"

namespace {

template <typename Info>
Info* infoOf(const QWidget* widget) {
    return dynamic_cast<Info*>(const_cast<QWidget*>(widget));
}

// Of the widget, its parent or its grandparent, when it is switched on there.
kxScrollbarInfo* scrollbarInfo(const QWidget* widget) {
    for (int i = 0; i < 3 && widget; ++i, widget = widget->parentWidget())
        if (auto* info = infoOf<kxScrollbarInfo>(widget)) return info->customScrollbar ? info : nullptr;
    return nullptr;
}

}  // namespace

// Never deleted: widgets may outlive the application object that a host or a test took away.
kxStyle* kxStyle::instance() {
    static auto* style = new kxStyle;
    return style;
}

void kxStyle::polish(QWidget* widget) {
    const auto* info = infoOf<kxScrollbarInfo>(widget);
    if (!info || !info->customScrollbar) return;
    for (QScrollBar* bar : widget->findChildren<QScrollBar*>())
        if (bar->style() != this) bar->setStyle(this);
}

void kxStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                            const QWidget* widget) const {
    if (element == PE_FrameFocusRect) {
        const auto* focus = qstyleoption_cast<const QStyleOptionFocusRect*>(option);
        if (focus && focus->backgroundColor.alpha() == 0) return;
    } else if (element == PE_FrameMenu) {
        auto* menu = infoOf<kxMenuInfo>(widget);
        if (menu && menu->drawMenuFrame(*option, *painter)) return;
    }
    QCommonStyle::drawPrimitive(element, option, painter, widget);
}

void kxStyle::drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                          const QWidget* widget) const {
    if (element == CE_Header || element == CE_Splitter) return;  // without a skin
    if (element == CE_MenuItem)
        if (auto* menu = infoOf<kxMenuInfo>(widget))
            if (const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option)) {
                menu->drawMenuItem(*item, *painter);
                return;
            }
    QCommonStyle::drawControl(element, option, painter, widget);
}

void kxStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                                 const QWidget* widget) const {
    const auto* slider = qstyleoption_cast<const QStyleOptionSlider*>(option);
    auto* info = control == CC_ScrollBar && slider ? scrollbarInfo(widget) : nullptr;
    if (!info) {
        QCommonStyle::drawComplexControl(control, option, painter, widget);
        return;
    }
    const bool horizontal = slider->orientation == Qt::Horizontal;
    const auto area = [&](SubControl part) { return subControlRect(control, option, part, widget); };
    const auto shown = [&](SubControl part) { return option->subControls & part && !area(part).isEmpty(); };
    const auto pressed = [&](SubControl part) { return bool(option->activeSubControls & part); };

    if (shown(SC_ScrollBarSubLine)) {
        info->drawBackground(*painter, widget, area(SC_ScrollBarSubLine));
        info->drawSubLine(*painter, area(SC_ScrollBarSubLine), pressed(SC_ScrollBarSubLine), horizontal);
    }
    if (shown(SC_ScrollBarSubPage) || shown(SC_ScrollBarAddPage) || shown(SC_ScrollBarSlider)) {
        const QRect groove(area(SC_ScrollBarSubPage).topLeft(), area(SC_ScrollBarAddPage).bottomRight());
        info->drawBackground(*painter, widget, groove);
        info->drawGroove(*painter, groove, horizontal);
        info->drawSlider(*painter, area(SC_ScrollBarSlider), pressed(SC_ScrollBarSlider), horizontal);
    }
    if (shown(SC_ScrollBarAddLine)) {
        info->drawBackground(*painter, widget, area(SC_ScrollBarAddLine));
        info->drawAddLine(*painter, area(SC_ScrollBarAddLine), pressed(SC_ScrollBarAddLine), horizontal);
    }
}

int kxStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const {
    const auto* info = metric == PM_ScrollBarExtent ? scrollbarInfo(widget) : nullptr;
    return info ? info->scrollBarWidth : QCommonStyle::pixelMetric(metric, option, widget);
}

QSize kxStyle::sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
                                const QWidget* widget) const {
    if (type == CT_MenuItem)
        if (auto* menu = infoOf<kxMenuInfo>(widget))
            if (const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option)) {
                const QSize size = menu->menuItemSize(*item, contents);
                if (size.isValid()) return size;
            }
    return QCommonStyle::sizeFromContents(type, option, contents, widget);
}

int kxStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                       QStyleHintReturn* answer) const {
    switch (hint) {
        case SH_Menu_SubMenuPopupDelay: return 256;  // ms
        case SH_ComboBox_ListMouseTracking:
        case SH_Menu_MouseTracking:
        case SH_Menu_SloppySubMenus: return 1;
        default: return QCommonStyle::styleHint(hint, option, widget, answer);
    }
}
