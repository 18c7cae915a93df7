#pragma once

#include <QWidget>

// The last widget up the chain of parents: the editor itself, even inside a host's window.
inline QWidget* outermostAncestor(QWidget* widget) {
    while (widget && widget->parentWidget()) widget = widget->parentWidget();
    return widget;
}

// Repaints at once every visible widget, `widget` and those inside it, that touches the area in the root's coordinates.
void repaintVisibleWidgetsIn(QWidget* root, QWidget* widget, const QRect& area);
