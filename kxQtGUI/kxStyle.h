// What Qt still draws itself on skinned widgets: scroll bars, menus, focus frames.
#pragma once

#include <QCommonStyle>

// One style for all skinned widgets of the process. Scroll bars and menus are drawn by the widgets that have a look for
// them (kxScrollbarInfo, kxMenuInfo); the rest is Qt's plainest.
class kxStyle : public QCommonStyle {
    Q_OBJECT
public:
    static kxStyle* instance();

    using QCommonStyle::polish;
    void polish(QWidget* widget) override;
    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget) const override;
    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override;
    void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                            const QWidget* widget) const override;
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override;
    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
                           const QWidget* widget) const override;
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* answer) const override;
};
