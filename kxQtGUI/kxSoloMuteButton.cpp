#include "kxQtGUI/kxSoloMuteButton.h"

#include <QMouseEvent>

void kxSoloMuteButton::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton && event->modifiers() == Qt::AltModifier)
        emit unSoloMuteAll();
    else if (event->button() == Qt::LeftButton && event->modifiers() == Qt::ControlModifier)
        emit muteSoloExclusive();
    else
        kxPushButton::mousePressEvent(event);
}
