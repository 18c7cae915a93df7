#include "kxQtGUI/kxPushButton.h"

#include <QMouseEvent>
#include <QPointer>
#include <QSignalBlocker>
#include <algorithm>
#include <utility>

#include "kxQtGUI/Dispatcher.h"

kxPushButton::kxPushButton(QWidget* parent) : QPushButton(parent), ChildPainterButton(this) {
    applyStyle();
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_NoSystemBackground);
    setFocusPolicy(Qt::NoFocus);
    connect(this, &QPushButton::toggled, this, &kxPushButton::buttonToggled);
    setProperty("target", "");
}

void kxPushButton::setValue(double value) {
    value_ = value;
    showValue(enableOffsetCorona_ ? std::clamp(value + valueOffset_, 0.0, 1.0) : value);
}

void kxPushButton::setValueOffset(double off) {
    valueOffset_ = std::clamp(off, -1.0, 1.0);
    showValue(std::clamp(value_ + off, 0.0, 1.0));
}

void kxPushButton::showValue(double value) {
    if (triStateLayer() < 2)
        showState(value >= 0.5, triState_);
    else
        showState(value > 0.666, value > 0.666 ? 2 : value > 0.3333 ? 1 : 0);
}

void kxPushButton::showState(bool on, int triState) {
    if (on == isChecked() && triState == triState_) return;
    triState_ = triState;
    const QSignalBlocker silent(this);
    setChecked(on);
    redraw();
}

void kxPushButton::buttonToggled(bool checked) {
    if (triStateLayer() < 2) {
        emit valueChanged(checked);
        return;
    }
    const int next = (triState_ + 1) % 3;
    showState(next == 2, next);
    emit valueChanged(next / 2.0);
}

bool kxPushButton::event(QEvent* event) {
    if (followEvent(*event)) {
        emit dragAndDropEvent(event);
        return true;
    }
    bindToTarget(this, *event);
    return QPushButton::event(event);
}

void kxPushButton::mousePressEvent(QMouseEvent* event) {
    wheelSum_ = 0;
    if (event->button() == Qt::LeftButton) pressed_ = true;
    if (paramChangeMode_ != Hold)
        QPushButton::mousePressEvent(event);
    else if (event->button() == Qt::LeftButton)
        emit valueChanged(1);
}

// A click may delete the whole page.
void kxPushButton::mouseReleaseEvent(QMouseEvent* event) {
    const QPointer<kxPushButton> alive = this;
    if (event->button() == Qt::LeftButton) {
        const bool oneShot = pressed_ && paramChangeMode_ == OneShot;
        letGo();
        if (oneShot) emit valueChanged(1);
    }
    if (alive && paramChangeMode_ != Hold) QPushButton::mouseReleaseEvent(event);
}

void kxPushButton::letGo() {
    if (std::exchange(pressed_, false) && paramChangeMode_ == Hold) emit valueChanged(0);
}

void kxPushButton::mouseDoubleClickEvent(QMouseEvent* event) {
    const QPointer<kxPushButton> alive = this;
    if (!pressed_) mousePressEvent(event);
    if (alive) mouseReleaseEvent(event);
}

void kxPushButton::mouseMoveEvent(QMouseEvent* event) {
    if (paramChangeMode_ != Hold) QPushButton::mouseMoveEvent(event);
}

void kxPushButton::wheelEvent(QWheelEvent* event) {
    if (!useWheel_) {
        event->ignore();
        return;
    }
    wheelSum_ += event->angleDelta().y() / 6000.0f;
    if (std::abs(wheelSum_) <= 0.04f) return;
    const bool on = std::exchange(wheelSum_, 0) < 0;
    if (on != isChecked()) buttonToggled(on);
}

void kxPushButton::contextMenuEvent(QContextMenuEvent* event) {
    emit contextMenuRequested(mapToGlobal(event->pos()));
}

void kxPushButton::changeEvent(QEvent* event) {
    QPushButton::changeEvent(event);
    if (event->type() != QEvent::EnabledChange) return;
    redraw();
    if (!isEnabled()) letGo();
}

void kxPushButton::hideEvent(QHideEvent* event) {
    QPushButton::hideEvent(event);
    letGo();
}
