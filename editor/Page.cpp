#include "editor/Page.h"

void setFonts(std::initializer_list<QWidget*> widgets, int stretch, int weight) {
    QFont font = (*widgets.begin())->font();
    if (stretch > 0) font.setStretch(stretch);
    if (weight > 0) font.setWeight(weight);
    for (QWidget* widget : widgets) widget->setFont(font);
}

FullScreenPage::FullScreenPage(QWidget* parent) : Page(parent) {
    fading_.setEasingCurve(QEasingCurve::OutCurve);
    connect(&fading_, &QTimeLine::valueChanged, this,
            [this](double progress) { layer(1).setDrawIntensity(static_cast<int>((1 - progress) * 255)); });
}

void FullScreenPage::setUnalteredBackground(QImage picture) {
    layer(1).setPicture(picture);
}

void FullScreenPage::setBackground(QImage picture) {
    layer(2).setPicture(picture);
    fading_.start();
}
