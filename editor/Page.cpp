#include "editor/Page.h"

void setFonts(std::initializer_list<QWidget*> widgets, int stretch, int weight) {
    QFont font = (*widgets.begin())->font();
    font.setStretch(stretch);
    if (weight >= 0) font.setWeight(weight);
    for (QWidget* widget : widgets) widget->setFont(font);
}
