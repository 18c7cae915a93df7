#include "kxQtGUI/kxWidgetStack.h"

#include "kxQtGUI/kxFrame.h"

void QDesignerWidgetStack::setCurrentPage(int index) {
    setCurrentIndex(index >= count() ? 0 : index < 0 ? count() - 1 : index);
}

void QDesignerWidgetStack::setPageName(const QString& name) {
    if (currentWidget()) currentWidget()->setObjectName(name);
}

QWidget* QDesignerWidgetStack::createPage(const char* name) {
    return new kxFrame(this, name);
}

kxWidgetStack::kxWidgetStack(QWidget* parent) : QDesignerWidgetStack(parent), ChildPainter(this) {
    applyStyle();
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_NoSystemBackground);
    connect(this, &QStackedWidget::currentChanged, this, [this] { requestRedraw(); });
}

void kxWidgetStack::raiseWidget(int id) {
    const Suspension halfSwitched;
    setCurrentIndex(id);
}

bool kxWidgetStack::event(QEvent* event) {
    followGeometry(*event);
    return QDesignerWidgetStack::event(event);
}
