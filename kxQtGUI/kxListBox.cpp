#include "kxQtGUI/kxListBox.h"

#include <QDateTime>
#include <QPaintEvent>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>

#include "kxQtGUI/kxStyle.h"

kxListBox::kxListBox(QWidget* parent) : QListWidget(parent), ChildPainter(this), kxScrollbarInfo(this) {
    applyStyle();
    for (RenderData* layer : {&itemLayer_, &selectedItemLayer_}) {
        layer->text = "%s";
        layer->textAlignment = RenderData::CenterLeft;
    }
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_NoSystemBackground);
    QPalette palette = viewport()->palette();
    palette.setBrush(viewport()->backgroundRole(), Qt::NoBrush);
    viewport()->setPalette(palette);
    viewport()->setFocusPolicy(Qt::NoFocus);
}

void kxListBox::setCustomScrollbar(bool on) {
    change(customScrollbar, on);
    kxStyle::instance()->polish(this);
}

void kxListBox::setScrollBarWidth(int width) {
    change(scrollBarWidth, std::clamp(width, 0, 100));
}

void kxListBox::drawLayersOver(QPainter* painter) {
    if (painter) paintLayers(*painter, 0);
}

void kxListBox::createTestDoc() {
    for (int i = 1; i <= 10; ++i)
        addItem(QString::number(i) + " " + QDateTime::currentDateTime().toString() + " bla bla bla ");
}

bool kxListBox::event(QEvent* event) {
    followGeometry(*event);
    if (event->type() != QEvent::Paint) return QListWidget::event(event);
    paint(static_cast<QPaintEvent*>(event));  // the frame; the items are the viewport's
    return true;
}

void kxListBox::paintEvent(QPaintEvent* event) {
    ensureCache();
    QPainter(viewport()).drawImage(-viewport()->pos(), cache());
    QListWidget::paintEvent(event);
}
