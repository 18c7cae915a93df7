#include "kxQtGUI/kxLineEdit.h"

#include <QContextMenuEvent>
#include <QMetaMethod>
#include <QPointer>
#include <QSignalBlocker>
#include <algorithm>
#include <cmath>
#include <utility>

#include "framework/text.h"
#include "kxQtGUI/Dispatcher.h"
#include "kxQtGUI/kxStyle.h"
#include "kxQtGUI/widgetTree.h"

kxLineEdit::kxLineEdit(QWidget* parent) : QLineEdit(parent) {
    setStyle(kxStyle::instance());
    setFrame(false);
    setMouseTracking(true);
    QPalette colours = parent ? parent->palette() : palette();
    for (const auto role : {backgroundRole(), QPalette::Base}) colours.setBrush(role, Qt::transparent);
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::BrightText, QPalette::ButtonText})
        colours.setBrush(role, Qt::black);
    setPalette(colours);
    wheelTimer_.setSingleShot(true);
    wheelTimer_.setInterval(500);
    connect(&wheelTimer_, &QTimer::timeout, this, &kxLineEdit::focusLostReturn);
    connect(this, &QLineEdit::returnPressed, this, &kxLineEdit::focusLostReturn);
    setProperty("target", "");
}

void kxLineEdit::setFormat(const QString& format) {
    format_ = format;
    refreshText();
}

void kxLineEdit::setDoubleClickToEdit(bool on) {
    doubleClickToEdit_ = on;
    setCursor(on ? Qt::ArrowCursor : Qt::IBeamCursor);
}

void kxLineEdit::refreshText(bool silently) {
    QString shown = formatValueText(format_, value_, this);  // may ask by a signal
    if (upperCase_) shown = shown.toUpper();
    const QSignalBlocker blocker(silently ? this : nullptr);
    if (shown != text()) setText(shown);
}

QString kxLineEdit::requestValueString(const QString& format, double value) {
    if (format == "%t") return text();
    QString shown = format;
    emit getValueText(shown, value);
    return shown;
}

void kxLineEdit::setValue(double val) {
    value_ = std::clamp(val, 0.0, 1.0);
    refreshText(true);
}

void kxLineEdit::connectNotify(const QMetaMethod& signal) {
    if (signal == QMetaMethod::fromSignal(&kxLineEdit::getValueText)) refreshPending_ = true;
}

void kxLineEdit::setVisible(bool visible) {
    if (std::exchange(refreshPending_, false)) refreshText();
    QLineEdit::setVisible(visible);
}

bool kxLineEdit::event(QEvent* event) {
    return bindToTarget(this, *event) || QLineEdit::event(event);
}

double kxLineEdit::valueFromText(const QString& text) {
    double value = value_;
    emit getValueFromText(text, value);
    return value;
}

void kxLineEdit::focusLostReturn() {
    const QPointer<kxLineEdit> alive = this;
    const bool cancelled = std::exchange(cancelled_, false);
    if (isModified())
        applyText();
    else if (cancelled)
        refreshText();
    if (alive) emit textEditFinished(text());
}

void kxLineEdit::applyText() {
    setModified(false);
    ValueDirective last;
    formatValueText(format_, value_, this, &last);
    if (last.conversion == 'u' || last.conversion == 'v') {
        emit valueChanged(valueFromText(text()));
        return;
    }
    const auto number = parseNumber(text().toStdString());
    if (!number || last.lower == last.upper) {
        refreshText();
        return;
    }
    double x = last.factor != 0 ? (*number - last.lower) / last.factor + last.lower : *number;
    x = std::clamp(x, std::min(last.lower, last.upper), std::max(last.lower, last.upper));
    switch (last.conversion) {
        case 'd': emit valueChanged(std::pow(10, x * 0.05)); break;
        case 'f': emit valueChanged(std::log(x / last.lower) / std::log(last.upper / last.lower)); break;
        case 'l': emit valueChanged((x - last.lower) / (last.upper - last.lower)); break;
    }
}

void kxLineEdit::wheelEvent(QWheelEvent* event) {
    event->accept();
    const double step = event->angleDelta().y() / 6000.0 * (event->modifiers() & Qt::ControlModifier ? 0.1 : 1);
    wheelTimer_.start();
    emit valueChanged(std::clamp(value_ + step, 0.0, 1.0));
}

void kxLineEdit::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Up || event->key() == Qt::Key_Down) {
        double step = steps_ < 0 ? 0.01 : 1.0 / (steps_ + 1);
        if (steps_ < 0 && event->modifiers() & Qt::ControlModifier) step *= 0.1;
        event->accept();
        emit valueChanged(value_ + (event->key() == Qt::Key_Up ? step : -step));
        return;
    }
    const QPointer<kxLineEdit> alive = this;
    if (takesText()) QLineEdit::keyPressEvent(event);
    if (!alive) return;
    const bool isReturn = event->key() == Qt::Key_Return, isEnter = event->key() == Qt::Key_Enter;
    if (isReturn || isEnter) {
        event->accept();
        emit done(true);
    } else if (event->key() == Qt::Key_Escape) {
        cancelled_ = true;
        setModified(false);  // typing on makes it count again
        emit done(false);
    }
    if (alive && isReturn && hasFocus())
        outermostAncestor(this)->setFocus(Qt::OtherFocusReason);
    else if (alive && isEnter)
        selectAll();
}

void kxLineEdit::keyReleaseEvent(QKeyEvent* event) {
    if (takesText()) QLineEdit::keyReleaseEvent(event);
}

void kxLineEdit::mousePressEvent(QMouseEvent* event) {
    const QPointer<kxLineEdit> alive = this;
    if (takesText()) QLineEdit::mousePressEvent(event);
    if (alive && event->button() == Qt::LeftButton) emit clicked();
}

void kxLineEdit::mouseReleaseEvent(QMouseEvent* event) {
    if (takesText()) QLineEdit::mouseReleaseEvent(event);
}

void kxLineEdit::mouseMoveEvent(QMouseEvent* event) {
    if (takesText()) QLineEdit::mouseMoveEvent(event);
}

void kxLineEdit::mouseDoubleClickEvent(QMouseEvent* event) {
    if (!doubleClickToEdit_) {
        QLineEdit::mouseDoubleClickEvent(event);
        return;
    }
    editing_ = true;
    setFocus(Qt::MouseFocusReason);
    setCursor(Qt::IBeamCursor);
    selectAll();
}

void kxLineEdit::focusInEvent(QFocusEvent* event) {
    cancelled_ = false;
    if (takesText()) QLineEdit::focusInEvent(event);
}

void kxLineEdit::focusOutEvent(QFocusEvent* event) {
    editing_ = false;
    if (doubleClickToEdit_) setCursor(Qt::ArrowCursor);
    QLineEdit::focusOutEvent(event);
    focusLostReturn();
}

void kxLineEdit::contextMenuEvent(QContextMenuEvent* event) {
    emit contextMenuRequested(mapToGlobal(event->pos()));
}

bool kxLineEdit::focusNextPrevChild(bool next) {
    bool swallow = false;
    emit requestSwallowTab(!next, swallow);
    if (!swallow) return QLineEdit::focusNextPrevChild(next);
    selectAll();
    return true;
}
