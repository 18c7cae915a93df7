#include "host/ComputerKeys.h"

#include <X11/Xlib.h>
#include <poll.h>

#include <iterator>

namespace {

std::uint32_t pressedKeys(Display* display, Window window) {
    // By their place, whatever the layout: A W S E D F T G Y H U J K O L P ;
    constexpr int places[] = {38, 25, 39, 26, 40, 41, 28, 42, 29, 43, 30, 44, 45, 32, 46, 33, 47};
    Window focus;
    int revert;
    XGetInputFocus(display, &focus, &revert);
    if (focus != window) return 0;
    char down[32];
    XQueryKeymap(display, down);
    std::uint32_t keys = 0;
    for (int i = 0; i < static_cast<int>(std::size(places)); ++i)
        keys |= static_cast<std::uint32_t>(down[places[i] / 8] >> (places[i] % 8) & 1) << i;
    return keys;
}

// While the mouse is over the editor, it is the editor's window that gets the keys.
void askForKeyEvents(Display* display, Window window) {
    constexpr long events = KeyPressMask | KeyReleaseMask | FocusChangeMask;
    XSelectInput(display, window, events);
    Window root, parent, *children = nullptr;
    unsigned count = 0;
    XQueryTree(display, window, &root, &parent, &children, &count);
    for (unsigned i = 0; i < count; ++i) XSelectInput(display, children[i], events);
    if (children) XFree(children);
}

// Events only wake it: the keyboard's state knows no repeats and misses no release.
void watch(const std::stop_token& stop, Window window, std::atomic<std::uint32_t>& pressed) {
    constexpr int longestSleep = 100;  // ms
    Display* display = XOpenDisplay(nullptr);
    if (!display) return;
    askForKeyEvents(display, window);
    while (!stop.stop_requested()) {
        for (XEvent event; XPending(display) > 0;) XNextEvent(display, &event);
        pressed = pressedKeys(display, window);
        pollfd connection{ConnectionNumber(display), POLLIN, 0};
        if (XPending(display) == 0) poll(&connection, 1, longestSleep);
    }
    XCloseDisplay(display);
}

}  // namespace

ComputerKeys::ComputerKeys(unsigned long window, std::atomic<std::uint32_t>& pressed)
    : thread_(watch, window, std::ref(pressed)) {}
