// First block of a room reverb: delays its feed and adds the first echoes from the walls.
#pragma once

#include "engine/dsp/DelayRing.h"
#include "engine/modules/space/reverb/SwitchFade.h"
#include "engine/modules/space/reverb/rooms.h"

namespace Zov::N4 {

// Has a line for each channel of its rooms. While it runs it takes new settings at a silent point.
class EarlyReflections {
public:
    struct Settings {
        float preDelay = 0;     // 0..1 of 0.249 s, before everything
        float reverbDelay = 0;  // the same, further before the tail
        float length = 1;       // 0..1 of the room's
        int room = 0;           // from 1; 0 is none
        bool operator==(const Settings&) const = default;
    };

    explicit EarlyReflections(std::span<const Room> rooms) : rooms_(rooms), lines_(rooms.front().size()) {}

    void prepare(float sampleRate);  // clears; applySettings() has to follow
    void clear();
    void set(const Settings& settings);
    void applySettings();  // at once, for a block that isn't running

    int longestPath() const;  // frames
    bool isPending() const { return fade_.isPending(); }
    bool hasReflections() const { return hasReflections_; }

    // In place; the reflections are written only when there are any.
    void process(float* const* channels, float* const* reflections, int frames);

private:
    struct Line {
        DelayRing ring;
        int tail = 0;  // frames ago, as the taps
        std::array<int, Reflections::count> taps{};
        std::array<float, Reflections::count> gains{};
    };

    std::span<const Room> rooms_;
    std::vector<Line> lines_;
    Settings settings_;
    float sampleRate_ = 44100;
    bool hasReflections_ = false;
    SwitchFade fade_{0};
};

}  // namespace Zov::N4
