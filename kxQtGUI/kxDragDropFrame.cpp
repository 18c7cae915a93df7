#include "kxQtGUI/kxDragDropFrame.h"

#include <QPointer>

void kxDragDropFrame::mouseMoveEvent(QMouseEvent* event) {
    const QPointer<kxDragDropFrame> alive = this;
    emit mouseMoved(event->x(), event->y());
    if (alive) emit mouseMoved(event);
}
