// The first echoes from the walls of the rooms that the reverbs offer.
#pragma once

#include <array>
#include <span>
#include <vector>

namespace Zov::N4 {

// What one channel hears; a gain of 0 marks no echo.
struct Reflections {
    static constexpr int count = 8;
    std::array<float, count> seconds, gains;
};
using Room = std::vector<Reflections>;  // by channel

// Fifteen each, in the order of the reverbs' lists. The first call allocates.
std::span<const Room> stereoRooms();    // left, right
std::span<const Room> surroundRooms();  // left, right, centre, left side, right side

}  // namespace Zov::N4
