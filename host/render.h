// Renders an instance faster than real time.
#pragma once

#include <functional>

#include "host/Instance.h"

struct RenderOptions {
    int block = 512;     // frames in one call
    double seconds = 0;  // 0: until the song is over and its last sound has died away
    std::function<void(const float* const* channels, int frames)> write;
    std::function<void(double part)> progress;  // 0..1, now and then
};

void renderSong(Instance& instance, const Song& song, const RenderOptions& options);
