// What the product asks of the operating system for its windows, keys and timers. User-interface thread only.
// Function pointers are there for tests, which put functions of their own in their place.
#pragma once

#include <QtGui/qwindowdefs.h>

#include <QtCore/qnamespace.h>
#include <cstdint>
#include <string>

namespace Os {

// The modifier keys that are down right now, whatever events are still waiting.
// Windows: GetAsyncKeyState of VK_SHIFT, VK_CONTROL, VK_MENU.
extern Qt::KeyboardModifiers (*pressedModifiers)();

// Brings the host's window that contains the given one to the front and gives it the keyboard.
// Windows: SetForegroundWindow(GetAncestor(window, GA_ROOT)).
extern void (*bringHostToFront)(WId window);

// Called with the window (0), the message (275), the timer's id and the system's clock in milliseconds.
using TimerCallback = void (*)(std::uintptr_t window, unsigned message, std::uintptr_t timer, unsigned time);

// Calls back again and again until the timer is killed; a callback may kill its own. Returns the timer's id, or
// 0 when there is no application object.
// Windows: SetTimer without a window; KillTimer.
std::uintptr_t startTimer(int milliseconds, TimerCallback callback);
void killTimer(std::uintptr_t timer);

// For tests: a timer set by hand only runs when told to, and then as many rounds as told at once.
void setTimersByHand(bool byHand);
void fireTimers(int rounds);

// Handles events for the given time, and sleeps while there are none. Nobody else does it in a host without Qt.
// Windows: MsgWaitForMultipleObjects around the message loop, which serves Qt too.
void pumpEvents(int milliseconds);

// The value for QT_QPA_PLATFORM: what is set already, otherwise what the session offers.
// Windows: "windows".
std::string qtPlatformName();

}  // namespace Os
