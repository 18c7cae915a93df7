#include "kxQtGUI/kxApplication.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QDropEvent>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPointer>
#include <QTextEdit>
#include <QThread>
#include <cstdio>

#include "framework/plugin.h"
#include "kxQtGUI/RepaintScheduler.h"
#include "kxQtGUI/debugTrace.h"
#include "platform/os/desktop.h"

namespace {

QPointer<QAbstractItemView> clickedView;  // receives the arrow keys outside of dialogs

bool isMouseEvent(const QEvent& event) {
    return event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonRelease ||
           event.type() == QEvent::MouseButtonDblClick || event.type() == QEvent::MouseMove;
}

bool takesKeys(const QWidget* widget) {
    return widget &&
           ((widget->focusPolicy() & Qt::StrongFocus) == Qt::StrongFocus || qobject_cast<const QLineEdit*>(widget) ||
            qobject_cast<const QTextEdit*>(widget) || qobject_cast<const QAbstractItemView*>(widget));
}

// Hosts send some arrow keys twice.
bool isRepeatedArrow(const QKeyEvent& event) {
    static QElapsedTimer sinceLast;
    static QEvent::Type lastType;
    static int lastKey;
    if (event.key() != Qt::Key_Up && event.key() != Qt::Key_Down) return false;
    if (sinceLast.isValid() && sinceLast.elapsed() < 10 && event.type() == lastType && event.key() == lastKey)
        return true;
    sinceLast.start();
    lastType = event.type();
    lastKey = event.key();
    return false;
}

}  // namespace

// Events pass here twice, for the window and for the widget in it: the rules look at widgets only.
bool kxApplication::notify(QObject* receiver, QEvent* event) {
    if (QThread::currentThread() != thread()) return QApplication::notify(receiver, event);
    if (!receiver->isWidgetType()) return deliver(receiver, event);
    auto* widget = static_cast<QWidget*>(receiver);

    if (event->type() == QEvent::Drop) {
        auto& drop = static_cast<QDropEvent&>(*event);
        const bool foreign = !drop.source();
        if (foreign) drop.setDropAction(Qt::CopyAction);
        const bool result = deliver(receiver, event);
        if (Os::pressedModifiers() & Qt::AltModifier)
            drop.setDropAction(Qt::CopyAction);
        else if (drop.dropAction() != Qt::IgnoreAction)
            drop.setDropAction(Qt::MoveAction);
        if (foreign && drop.possibleActions() & Qt::CopyAction) drop.setDropAction(Qt::CopyAction);
        return result;
    }
    if (event->type() == QEvent::ToolTip && !showToolTips_) return true;
    if (event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease)
        return notifyKey(widget, static_cast<QKeyEvent&>(*event));
    if (!isMouseEvent(*event)) return deliver(receiver, event);

    auto& mouse = static_cast<QMouseEvent&>(*event);
    if (mouse.type() == QEvent::MouseButtonPress) {
        const QByteArray name = widget->objectName().toUtf8();
        const char* className = widget->metaObject()->className();
        std::printf("got MouseButtonPress event for %s de %s %d %d\n", name.data(), className, mouse.x(), mouse.y());
        debugTrace("got MouseButtonPress event for %s de %s, %dx%d\n", name.data(), className, mouse.x(), mouse.y());
    }
    const QPointer<QWidget> alive = widget;
    if (takesAutomationClick(widget, mouse) || !alive) return true;
    if (!(mouse.modifiers() & Qt::AltModifier) && Os::pressedModifiers() & Qt::AltModifier) {  // hosts keep Alt back
        QMouseEvent withAlt(mouse.type(), mouse.pos(), mouse.globalPos(), mouse.button(), mouse.buttons(),
                            mouse.modifiers() | Qt::AltModifier);
        sendEvent(receiver, &withAlt);
        return true;
    }
    if (mouse.type() == QEvent::MouseButtonPress) takeKeyboard(widget);
    ++mouseEventDepth_;
    const bool result = deliver(receiver, event);
    --mouseEventDepth_;
    return result;
}

// The receiver may be gone afterwards.
bool kxApplication::deliver(QObject* receiver, QEvent* event) {
    if (delivering_) return QApplication::notify(receiver, event);
    const QEvent::Type type = event->type();
    delivering_ = true;
    const bool result = QApplication::notify(receiver, event);
    delivering_ = false;
    if (type != QEvent::Paint && type != QEvent::UpdateRequest) RepaintScheduler::flushPending();
    return result;
}

// Whether the press belongs to the host and not to the widget.
bool kxApplication::takesAutomationClick(QWidget* receiver, QMouseEvent& event) {
    if (event.type() == QEvent::MouseButtonPress && event.buttons() & Qt::LeftButton &&
        event.modifiers() & Qt::ControlModifier) {
        automationPress_ = receiver;
        if (modifierGetter_ && modifierGetter_->getModifiers() & 2) {
            event.accept();
            return true;
        }
        return bool(Os::pressedModifiers() & Qt::AltModifier);
    }
    if (event.type() == QEvent::MouseButtonRelease && automationPress_) {
        const bool same = automationPress_ == receiver;
        automationPress_ = nullptr;
        if (same && receiver != activePopupWidget() && receiver != activeModalWidget())
            emit requestAutomationAt(receiver, event.pos());
    }
    return false;
}

void kxApplication::takeKeyboard(QWidget* pressed) {
    if (!qobject_cast<QLineEdit*>(pressed) && !activePopupWidget()) {
        QWidget* window = pressed->window();
        Os::bringHostToFront(window->effectiveWinId());
        window->setFocus(Qt::OtherFocusReason);
        setActiveWindow(window);
    }
    clickedView = nullptr;
    if (pressed->objectName() == "qt_scrollarea_viewport")
        for (QWidget* parent = pressed; parent && !clickedView; parent = parent->parentWidget())
            clickedView = qobject_cast<QAbstractItemView*>(parent);
}

// A key that nothing in the editor takes stays undelivered, so that the host can have it.
bool kxApplication::notifyKey(QWidget* receiver, QKeyEvent& event) {
    if (isRepeatedArrow(event)) return true;
    if (clickedView && clickedView->window()->isActiveWindow() && !activePopupWidget() && !activeModalWidget() &&
        !qobject_cast<QLineEdit*>(receiver) && !qobject_cast<QComboBox*>(receiver) && event.key() != Qt::Key_Space)
        return deliver(clickedView, &event);
    if (!takesKeys(focusWidget())) {
        if (auto* box = qobject_cast<QComboBox*>(focusWidget())) {
            if (!box->view()->isVisible()) return false;
        } else if (!activeModalWidget() && !activePopupWidget() && !activeWindow()) {
            return false;
        }
    }
    return deliver(receiver, &event);
}
