// Patterns that editors offer for the delays with several taps: the taps' parameter values, tap after tap.
#pragma once

#include "framework/kxParameterType.h"

namespace Zov::N4 {

inline const kxParameterTypeString stereoPresetType(
    "Init|One Tap|Ping Pong|Shuffle|L-C-R|Four Taps|Four-And Pan|Four Swing Pan|Four Autopan|Five Fade|"
    "Checkin' It Out|House Pattern|Gallop Cloud|Three Fast|Three Slow|Three Early|Three Swung");
inline const kxParameterTypeString surroundPresetType("Init|One Tap|Ping-Pong|Shuffle|L-C-R|Four Taps");

// clang-format off
// On, delay, level, pan.
inline constexpr float stereoPresets[][20] = {
    {1, 0.25, 1, 0.5,  1, 0.375, 1, 0.5,  1, 0.625, 1, 0,  1, 0.75, 1, 1,  1, 1, 1, 0.5},  // Init
    {1, 1, 1, 0.5,  0, 1, 1, 0.5,  0, 1, 1, 0.5,  0, 1, 1, 0.5,  0, 1, 1, 0.5},  // One Tap
    {1, 0.5, 1, 0,  1, 1, 1, 1,  0, 1, 1, 0.5,  0, 1, 1, 0.5,  0, 1, 1, 0.5},  // Ping Pong
    {1, 0.667, 1, 0.5,  1, 1, 1, 0.5,  0, 1, 1, 0.5,  0, 1, 1, 0.5,  0, 1, 1, 0.5},  // Shuffle
    {1, 0.333, 1, 0,  1, 0.667, 1, 0.5,  1, 1, 1, 1,  0, 1, 1, 0.5,  0, 1, 1, 0.5},  // L-C-R
    {1, 0.25, 1, 0.5,  1, 0.5, 1, 0.5,  1, 0.75, 1, 0.5,  1, 1, 1, 0.5,  0, 1, 1, 0.5},  // Four Taps
    {1, 0.25, 0.7, 0.5,  1, 0.5, 1, 0,  1, 0.75, 1, 0.3,  1, 0.875, 1, 0.7,  1, 1, 1, 1},  // Four-And Pan
    {1, 0.313, 0.7, 0.5,  1, 0.5, 1, 0,  1, 0.666, 1, 0.3,  1, 0.813, 0.7, 0.7,  1, 1, 1, 1},  // Four Swing Pan
    {1, 0.25, 1, 0,  1, 0.5, 1, 0.5,  1, 0.75, 1, 1,  0, 1, 1, 0.5,  1, 1, 1, 0.5},  // Four Autopan
    {1, 0.125, 1, 1,  1, 0.25, 1, 1,  1, 0.375, 0.7, 0.7,  1, 0.5, 0.7, 0.3,  1, 1, 1, 0.5},  // Five Fade
    {1, 0.125, 0.7, 1,  1, 0.25, 0.7, 1,  1, 0.375, 1, 0.5,  1, 0.75, 0.7, 1,  1, 1, 0.7, 0},  // Checkin' It Out
    {1, 0.25, 0.7, 0.5,  1, 0.5, 1, 0.7,  1, 0.625, 0.7, 0.5,  1, 0.875, 1, 0.3,  1, 1, 1, 1},  // House Pattern
    {1, 0.438, 0.7, 0.5,  1, 0.6, 1, 0.7,  1, 0.775, 1, 0,  1, 0.888, 0.7, 1,  1, 1, 1, 0.2},  // Gallop Cloud
    {1, 0.125, 1, 1,  1, 0.25, 1, 1,  0, 0.75, 1, 0.5,  0, 1, 1, 0.5,  1, 1, 1, 0.5},  // Three Fast
    {1, 0.25, 1, 1,  1, 0.5, 1, 1,  0, 0.75, 1, 0.5,  0, 1, 1, 0.5,  1, 1, 1, 0.5},  // Three Slow
    {1, 0.25, 1, 1,  1, 0.75, 1, 1,  0, 0.75, 1, 0.5,  0, 1, 1, 0.5,  1, 1, 1, 0.5},  // Three Early
    {1, 0.313, 1, 1,  1, 0.813, 1, 1,  0, 0.75, 1, 0.5,  0, 1, 1, 0.5,  1, 1, 1, 0.5},  // Three Swung
};

// On, delay, level, pan, rear.
inline constexpr float surroundPresets[][25] = {
    // Init
    {1, 0.25, 1, 0.5, 0.5,  1, 0.375, 1, 0.5, 0.5,  1, 0.625, 1, 0, 0.5,  1, 0.75, 1, 1, 0.5,  1, 1, 1, 0.5, 0.5},
    // One Tap
    {1, 1, 1, 0.5, 0.5,  0, 1, 1, 0.5, 0.5,  0, 1, 1, 0.5, 0.5,  0, 1, 1, 0.5, 0.5,  0, 1, 1, 0.5, 0.5},
    // Ping-Pong
    {1, 0.5, 1, 0, 0.5,  1, 1, 1, 1, 0.5,  0, 1, 1, 0.5, 0.5,  0, 1, 1, 0.5, 0.5,  0, 1, 1, 0.5, 0.5},
    // Shuffle
    {1, 0.667, 1, 0.5, 0.5,  1, 1, 1, 0.5, 0.5,  0, 1, 1, 0.5, 0.5,  0, 1, 1, 0.5, 0.5,  0, 1, 1, 0.5, 0.5},
    // L-C-R
    {1, 0.25, 1, 0, 0,  1, 0.5, 1, 0.5, 0,  1, 0.75, 1, 1, 0,  0, 1, 1, 0.5, 0.5,  0, 1, 1, 0.5, 0.5},
    // Four Taps
    {1, 0.25, 1, 0, 0,  1, 0.5, 1, 1.1, 0,  1, 0.75, 1, 0, 1,  1, 1, 1, 1, 1,  0, 1, 1, 0.5, 0.5},
};
// clang-format on

}  // namespace Zov::N4
