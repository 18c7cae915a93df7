#include "editor/QtGui.h"

#include <QtGui/QWindow>
#include <QtWidgets/QMenu>

#include "kxQtGUI/RepaintScheduler.h"
#include "kxQtGUI/kxApplication.h"
#include "kxQtGUI/widgetTree.h"

namespace zov {

QtGui::QtGui() : QWidget(nullptr, Qt::CustomizeWindowHint | Qt::FramelessWindowHint) {
    setFocusPolicy(Qt::ClickFocus);
    setId(InterfaceId::Editor);
}

QtGui::~QtGui() {
    QtGui::detach();
    setModifierGetter(nullptr);
}

void QtGui::getSize(int& width, int& height) {
    width = static_cast<int>(this->width() * devicePixelRatioF());
    height = static_cast<int>(this->height() * devicePixelRatioF());
}

void QtGui::reparent(void* hostWindow, int dx, int dy) {
    winId();  // makes the native window
    std::unique_ptr<QWindow> host(hostWindow ? QWindow::fromWinId(reinterpret_cast<WId>(hostWindow)) : nullptr);
    windowHandle()->setParent(host.get());
    host_ = std::move(host);  // the one before would take the editor's window with it
    if (hostWindow) placeAt(dx, dy);
    show();
    setFocus(Qt::OtherFocusReason);
}

void QtGui::detach() {
    closePopups();
    if (windowHandle()) windowHandle()->setParent(nullptr);
    host_.reset();
    QGuiApplication::sync();  // the host may destroy its window next, and with it all that is still inside
}

// move() would leave room for a frame, and takes for one whatever lies around the host's window.
void QtGui::placeAt(int x, int y) {
    setGeometry(x, y, width(), height());
}

// The host's event loop may know nothing of Qt's.
void QtGui::idle() {
    QCoreApplication::sendPostedEvents();
    RepaintScheduler::flushPending();
}

void QtGui::repaintArea(int, int, int, int) {
    repaintVisibleWidgetsIn(this, this, rect());
}

void QtGui::setModifierGetter(std::unique_ptr<ModifierGetter> getter) {
    auto* application = qobject_cast<kxApplication*>(qApp);
    if (application && application->modifierGetter() == modifierGetter_.get())  // not another editor's
        application->setModifierGetter(getter.get());
    modifierGetter_ = std::move(getter);
}

// The instances share one application. The editor under the mouse lets it ask the right host.
void QtGui::enterEvent(QEvent*) {
    if (auto* application = qobject_cast<kxApplication*>(qApp)) application->setModifierGetter(modifierGetter_.get());
}

void QtGui::closePopups() {
    for (QWidget* window : QApplication::topLevelWidgets())
        if (qobject_cast<QMenu*>(window) || outermostAncestor(window) == this) window->hide();
}

}  // namespace zov
