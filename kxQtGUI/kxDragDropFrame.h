// Frames that report what the mouse does on them.
#pragma once

#include <QDropEvent>
#include <QMouseEvent>

#include "kxQtGUI/kxFrame.h"

// Receivers accept or reject a drag. A press doesn't count as a click.
class kxDragDropFrame : public kxFrame {
    Q_OBJECT
public:
    using kxFrame::kxFrame;

signals:
    void dataDropped(QDropEvent* event);
    void dataMoved(QDragMoveEvent* event);
    void dataLeft(QDragLeaveEvent* event);
    void dataEntered(QDragEnterEvent* event);
    void mouseMoved(int x, int y);
    void mouseMoved(QMouseEvent* ev);
    void mousePressed(QMouseEvent* event);

protected:
    void dragEnterEvent(QDragEnterEvent* event) override { emit dataEntered(event); }
    void dragMoveEvent(QDragMoveEvent* event) override { emit dataMoved(event); }
    void dragLeaveEvent(QDragLeaveEvent* event) override { emit dataLeft(event); }
    void dropEvent(QDropEvent* event) override { emit dataDropped(event); }
    void mousePressEvent(QMouseEvent* event) override { emit mousePressed(event); }
    void mouseMoveEvent(QMouseEvent* event) override;
};

// Base of widgets that paint themselves.
class kxLowLevelDraw : public kxDragDropFrame {
    Q_OBJECT
public:
    using kxDragDropFrame::kxDragDropFrame;
};
