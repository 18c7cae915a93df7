#include "kxQtGUI/kxButtonGroup.h"

#include <QAbstractButton>
#include <QChildEvent>
#include <QRadioButton>
#include <algorithm>

#include "kxQtGUI/ChildPainterButton.h"
#include "kxQtGUI/Dispatcher.h"

kxButtonGroupBase::kxButtonGroupBase(QWidget* parent) : QGroupBox(parent) {
    const auto passOn = [this](void (QButtonGroup::*from)(int), void (kxButtonGroupBase::*to)(int)) {
        connect(&members_, from, this, [this, to](int id) {
            redrawButtons();
            emit(this->*to)(id);
        });
    };
    passOn(&QButtonGroup::idPressed, &kxButtonGroupBase::pressed);
    passOn(&QButtonGroup::idReleased, &kxButtonGroupBase::released);
    passOn(&QButtonGroup::idClicked, &kxButtonGroupBase::clicked);
}

void kxButtonGroupBase::setExclusive(bool on) {
    exclusive_ = on;
    members_.setExclusive(exclusive_ || radioButtonExclusive_);
}

void kxButtonGroupBase::setRadioButtonExclusive(bool on) {
    radioButtonExclusive_ = on;
    members_.setExclusive(exclusive_ || radioButtonExclusive_);
}

int kxButtonGroupBase::selectedId() const {
    int selected = -1;
    for (QAbstractButton* button : members_.buttons()) {
        if (!button->isChecked()) continue;
        if (selected != -1) return -1;
        selected = members_.id(button);
    }
    return selected;
}

int kxButtonGroupBase::insert(QAbstractButton* button, int id) {
    if (!exclusive_ && !(radioButtonExclusive_ && qobject_cast<QRadioButton*>(button))) return -1;
    static int automaticId = -2;
    if (id < -1) id = automaticId--;
    if (id == -1)
        for (id = 0; members_.button(id);) ++id;
    if (QAbstractButton* replaced = members_.button(id)) members_.removeButton(replaced);
    members_.addButton(button, id);
    return id;
}

QButtonGroup& kxButtonGroupBase::members() {
    for (QObject* child : children())
        if (auto* button = qobject_cast<QAbstractButton*>(child)) button->ensurePolished();
    return members_;
}

void kxButtonGroupBase::setButton(int id) {
    if (QAbstractButton* button = members().button(id)) button->setChecked(true);
    redrawButtons();
}

void kxButtonGroupBase::redrawButtons() {
    for (QObject* child : children())
        if (auto* button = dynamic_cast<ChildPainterButton*>(child)) button->requestRedraw();
}

bool kxButtonGroupBase::event(QEvent* event) {
    // A child that is still under construction when it is added turns out to be a button when it is polished.
    if (event->type() == QEvent::ChildAdded || event->type() == QEvent::ChildPolished) {
        auto* button = qobject_cast<QAbstractButton*>(static_cast<QChildEvent*>(event)->child());
        if (button && !members_.buttons().contains(button)) insert(button);
    } else if (event->type() == QEvent::FocusIn) {
        window()->setFocus(Qt::OtherFocusReason);
        return true;
    }
    return QGroupBox::event(event);
}

kxButtonGroup::kxButtonGroup(QWidget* parent) : kxButtonGroupBase(parent), ChildPainter(this) {
    applyStyle();
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_NoSystemBackground);
    connect(this, &kxButtonGroup::released, this, &kxButtonGroup::childButtonClicked);
    setProperty("target", "");
}

double kxButtonGroup::value() {
    if (emitValue_) return value_;
    return layer(1).isSequence() ? double(position_) / (layer(1).frameCount() - 1) : 0.5;
}

void kxButtonGroup::setValue(double value) {
    if (emitValue_) {
        setButton(std::max(static_cast<int>((memberCount() - 1) * value + 0.9), 0));
        value_ = value;
    } else if (layer(1).isSequence()) {
        setPosition(static_cast<int>((layer(1).frameCount() - 1) * value));
    }
}

void kxButtonGroup::childButtonClicked(int id) {
    requestRedraw();
    flushPending();
    if (!emitValue_) return;
    setValue(memberCount() > 1 ? double(id) / (memberCount() - 1) : 0);
    emit valueChanged(value());
}

void kxButtonGroup::sendRenderDataState(int state) {
    emit sendRenderDataString(layer(std::clamp(state, 0, layerCount - 1) + 1).toString());
}

bool kxButtonGroup::event(QEvent* event) {
    followGeometry(*event);
    return bindToTarget(this, *event) || kxButtonGroupBase::event(event);
}
