#include "platform/os/desktop.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QEvent>
#include <QtCore/QTimer>
#include <QtGui/QGuiApplication>
#include <chrono>
#include <cstdlib>
#include <map>
#include <thread>

// Last, because it defines words such as None and Bool.
#include <X11/Xlib.h>

namespace Os {
namespace {

class Timers : public QObject {
public:
    std::map<std::uintptr_t, TimerCallback> callbacks;
    bool byHand = false;

    void call(std::uintptr_t timer) {
        const auto found = callbacks.find(timer);
        if (found == callbacks.end()) return;
        using namespace std::chrono;
        const auto time = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
        found->second(0, 275, timer, static_cast<unsigned>(time));
    }

protected:
    void timerEvent(QTimerEvent* event) override {
        if (!byHand) call(event->timerId());
    }
};

Timers& timers() {
    static Timers timers;
    return timers;
}

bool hasProperty(Display* display, Window window, const char* name) {
    Atom type = 0;
    int format = 0;
    unsigned long count = 0, rest = 0;
    unsigned char* value = nullptr;
    XGetWindowProperty(display, window, XInternAtom(display, name, False), 0, 0, False, AnyPropertyType, &type, &format,
                       &count, &rest, &value);
    if (value) XFree(value);
    return type != 0;
}

// The outermost window that the window manager treats as the program's own. Without such a mark it is the
// outermost below the desktop.
Window topWindow(Display* display, Window window) {
    Window marked = 0;
    for (;;) {
        if (hasProperty(display, window, "WM_STATE")) marked = window;
        Window root = 0, parent = 0, *children = nullptr;
        unsigned count = 0;
        if (!XQueryTree(display, window, &root, &parent, &children, &count)) return 0;
        if (children) XFree(children);
        if (parent == root || parent == 0) return marked ? marked : window;
        window = parent;
    }
}

void activate(Display* display, Window window) {
    const Window root = DefaultRootWindow(display);
    if (hasProperty(display, root, "_NET_SUPPORTING_WM_CHECK")) {
        XEvent event{};
        event.xclient.type = ClientMessage;
        event.xclient.window = window;
        event.xclient.message_type = XInternAtom(display, "_NET_ACTIVE_WINDOW", False);
        event.xclient.format = 32;
        event.xclient.data.l[0] = 2;  // as a pager asks: an application's own wish may be refused
        XSendEvent(display, root, False, SubstructureNotifyMask | SubstructureRedirectMask, &event);
    } else {
        XRaiseWindow(display, window);
        XSetInputFocus(display, window, RevertToParent, CurrentTime);
    }
}

void bringX11HostToFront(WId window) {
    if (QGuiApplication::platformName() != "xcb") return;
    Display* display = XOpenDisplay(nullptr);
    if (!display) return;
    // The host may close its window meanwhile; the usual handler would end the process.
    const auto handler = XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    if (const Window top = topWindow(display, window)) activate(display, top);
    XSync(display, False);
    XSetErrorHandler(handler);
    XCloseDisplay(display);
}

}  // namespace

Qt::KeyboardModifiers (*pressedModifiers)() = &QGuiApplication::queryKeyboardModifiers;
void (*bringHostToFront)(WId window) = &bringX11HostToFront;

std::uintptr_t startTimer(int milliseconds, TimerCallback callback) {
    if (!QCoreApplication::instance()) return 0;
    const std::uintptr_t timer = timers().startTimer(milliseconds);
    if (timer) timers().callbacks[timer] = callback;
    return timer;
}

void killTimer(std::uintptr_t timer) {
    if (timers().callbacks.erase(timer)) timers().killTimer(static_cast<int>(timer));
}

void setTimersByHand(bool byHand) {
    timers().byHand = byHand;
}

void fireTimers(int rounds) {
    for (; rounds > 0; --rounds) {
        const auto callbacks = timers().callbacks;  // they may start and kill timers
        for (const auto& [timer, callback] : callbacks) timers().call(timer);
    }
}

void pumpEvents(int milliseconds) {
    if (!QCoreApplication::instance()) return std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    QTimer end;
    end.setSingleShot(true);
    end.setTimerType(Qt::PreciseTimer);
    end.start(milliseconds);
    while (end.isActive()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

std::string qtPlatformName() {
    if (const char* name = std::getenv("QT_QPA_PLATFORM"); name && *name) return name;
    // Qt ends the process when it can't reach the display.
    Display* display = XOpenDisplay(nullptr);
    if (!display) return "offscreen";
    XCloseDisplay(display);
    return "xcb";
}

}  // namespace Os
