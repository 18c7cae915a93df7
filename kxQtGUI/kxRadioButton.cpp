#include "kxQtGUI/kxRadioButton.h"

#include <QContextMenuEvent>
#include <QPointer>

#include "kxQtGUI/kxButtonGroup.h"

int kxDesignerRadioButton::buttonGroupId() const {
    auto* group = qobject_cast<kxButtonGroup*>(parentWidget());
    return group ? group->idOf(const_cast<kxDesignerRadioButton*>(this)) : -1;
}

void kxDesignerRadioButton::setButtonGroupId(int id) {
    auto* group = qobject_cast<kxButtonGroup*>(parentWidget());
    if (!group) return;
    group->remove(this);
    group->insert(this, id);
}

kxRadioButton::kxRadioButton(QWidget* parent) : kxDesignerRadioButton(parent), ChildPainterButton(this) {
    applyStyle();
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_NoSystemBackground);
    setFocusPolicy(Qt::NoFocus);
}

bool kxRadioButton::event(QEvent* event) {
    if (followEvent(*event)) {
        emit dragAndDropEvent(event);
        return true;
    }
    return kxDesignerRadioButton::event(event);
}

void kxRadioButton::mouseDoubleClickEvent(QMouseEvent* event) {
    const QPointer<kxRadioButton> alive = this;
    kxDesignerRadioButton::mouseDoubleClickEvent(event);
    if (alive) emit doubleClicked();
}

void kxRadioButton::contextMenuEvent(QContextMenuEvent* event) {
    emit contextMenuRequested(mapToGlobal(event->pos()));
}
