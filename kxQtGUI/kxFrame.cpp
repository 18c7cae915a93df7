#include "kxQtGUI/kxFrame.h"

#include <QContextMenuEvent>
#include <QPainter>
#include <algorithm>

#include "kxQtGUI/Dispatcher.h"

kxFrame::kxFrame(QWidget* parent, const char* name) : QWidget(parent), ChildPainter(this) {
    applyStyle();
    if (name) setObjectName(name);
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_WState_ExplicitShowHide);
    setAttribute(Qt::WA_NoSystemBackground);
    setProperty("target", "");
}

QString kxFrame::requestValueString(const QString& format, double value) {
    QString text = format;
    emit getValueText(text, value);
    return text;
}

void kxFrame::setPosition(int pos) {
    if (pos != position_) setPositionWithoutValue(pos);
}

void kxFrame::sendRenderDataState(int state) {
    emit sendRenderDataString(layer(std::clamp(state, 0, layerCount - 1) + 1).toString());
}

void kxFrame::setValue(double value) {
    RenderData& shown = layer(1);
    if (shown.isSequence())
        setPosition(shown.frameAt(value));
    else if (!shown.text.isEmpty())
        shown.setText(requestValueString("%v", value));
}

bool kxFrame::event(QEvent* event) {
    followGeometry(*event);
    return bindToTarget(this, *event) || QWidget::event(event);
}

void kxFrame::mousePressEvent(QMouseEvent* event) {
    QWidget::mousePressEvent(event);
    if (event->button() != Qt::LeftButton) return;
    event->accept();
    emit clicked();
}

void kxFrame::enterEvent(QEvent*) {
    emit enteredFrame();
}

void kxFrame::leaveEvent(QEvent*) {
    emit leftFrame();
}

void kxFrame::contextMenuEvent(QContextMenuEvent* event) {
    emit contextMenuRequested(mapToGlobal(event->pos()));
}

void kxFrame::paint(QPaintEvent* event) {
    ChildPainter::paint(event);
    QPainter painter(this);
    for (int number = 1; number <= layerCount; ++number) {
        const RenderData& shown = layer(number);
        if (shown.text.isEmpty()) continue;
        if (shown.prerender)
            painter.drawImage(0, 0, shown.prerendered());
        else
            paintText(painter, shown, shown.text);
    }
}
