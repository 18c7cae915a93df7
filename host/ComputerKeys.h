// Two rows of the computer's keys, laid out like a piano's. They play while a window has the keyboard.
#pragma once

#include <atomic>
#include <cstdint>
#include <thread>

// Watches them on a thread of its own, so that no drawing delays a note. Ends before the window does.
class ComputerKeys {
public:
    ComputerKeys(unsigned long window, std::atomic<std::uint32_t>& pressed);  // bit 0 is A

private:
    std::jthread thread_;
};
