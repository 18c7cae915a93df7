#include "platform/os/desktop.h"

#include <gtest/gtest.h>

#include <QtCore/QElapsedTimer>
#include <QtGui/QGuiApplication>
#include <cstdlib>

#include <X11/Xlib.h>

namespace {

int argumentCount = 1;
char programName[] = "test";
char* arguments[] = {programName, nullptr};

int calls;
void count(std::uintptr_t, unsigned, std::uintptr_t, unsigned) {
    ++calls;
}
void countOnce(std::uintptr_t, unsigned, std::uintptr_t timer, unsigned) {
    ++calls;
    Os::killTimer(timer);
}

}  // namespace

TEST(Timer, RunsByItselfOrByHand) {
    EXPECT_EQ(Os::startTimer(1, count), 0u) << "without an application nothing could run it";
    for (int round = 0; round < 2; ++round) {  // the product makes its application anew
        QGuiApplication application(argumentCount, arguments);
        calls = 0;
        const auto timer = Os::startTimer(5, count);
        ASSERT_NE(timer, 0u);
        QElapsedTimer clock;
        for (clock.start(); calls < 2 && clock.elapsed() < 10000;) Os::pumpEvents(5);
        EXPECT_GE(calls, 2);

        Os::setTimersByHand(true);
        calls = 0;
        const auto once = Os::startTimer(1, countOnce);
        for (clock.start(); clock.elapsed() < 30;) Os::pumpEvents(5);
        EXPECT_EQ(calls, 0);
        Os::fireTimers(15);
        EXPECT_EQ(calls, 16);
        Os::killTimer(once);
        Os::killTimer(timer);
        Os::fireTimers(1);
        EXPECT_EQ(calls, 16);
        Os::setTimersByHand(false);
    }
}

// With a display that isn't there Qt would end the process.
TEST(PlatformName, NeedsADisplayThatAnswers) {
    unsetenv("QT_QPA_PLATFORM");
    setenv("DISPLAY", ":12345", 1);
    EXPECT_EQ(Os::qtPlatformName(), "offscreen");
    setenv("QT_QPA_PLATFORM", "minimal", 1);
    EXPECT_EQ(Os::qtPlatformName(), "minimal");
}

TEST(BringHostToFront, RaisesTheWindowAroundTheEditor) {
    Display* display = XOpenDisplay(nullptr);
    if (!display) GTEST_SKIP() << "needs a display";
    setenv("QT_QPA_PLATFORM", "xcb", 1);
    QGuiApplication application(argumentCount, arguments);

    const Window root = DefaultRootWindow(display);
    const auto makeWindow = [&](Window parent) {
        const Window window = XCreateSimpleWindow(display, parent, 0, 0, 100, 100, 0, 0, 0);
        XMapWindow(display, window);
        return window;
    };
    const Window host = makeWindow(root), editor = makeWindow(makeWindow(host)), other = makeWindow(root);
    XSync(display, False);
    const auto isAbove = [&](Window upper, Window lower) {
        Window ignored, *children = nullptr;
        unsigned count = 0;
        XQueryTree(display, root, &ignored, &ignored, &children, &count);  // lowest first
        const Window* end = children + count;
        const bool above =
            std::find(children, const_cast<Window*>(end), upper) > std::find(children, const_cast<Window*>(end), lower);
        XFree(children);
        return above;
    };
    EXPECT_TRUE(isAbove(other, host));
    Os::bringHostToFront(editor);
    EXPECT_TRUE(isAbove(host, other));
    Window focus = 0;
    int revert = 0;
    XGetInputFocus(display, &focus, &revert);
    EXPECT_EQ(focus, host);

    XDestroyWindow(display, host);
    XSync(display, False);
    Os::bringHostToFront(editor);  // gone: nothing happens
    XCloseDisplay(display);
}
