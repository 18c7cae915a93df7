#include "kxQtGUI/widgetTree.h"

void repaintVisibleWidgetsIn(QWidget* root, QWidget* widget, const QRect& area) {
    if (widget->isVisible() && area.intersects(QRect(widget->mapTo(root, QPoint()), widget->size()))) widget->repaint();
    for (QObject* child : widget->children())
        if (child->isWidgetType()) repaintVisibleWidgetsIn(root, static_cast<QWidget*>(child), area);
}
