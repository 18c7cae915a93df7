// First block of the stereo reverb: delays its feed and adds the first echoes from the walls.
#pragma once

#include <array>

#include "engine/dsp/WorkBuffer.h"
#include "engine/modules/space/reverb/SwitchFade.h"
#include "framework/realtime.h"

namespace Zov::N4 {

// Settings may come from any thread while the block runs; it takes them over at a silent point.
class StereoEarlyReflections {
public:
    static constexpr int tapCount = 8;

    void prepare(float sampleRate);  // clears; applySettings() has to follow
    void applySettings();            // at once, for a block that isn't running
    void clear();

    void setPreDelay(float share) { set(preDelay_, share); }        // 0..1 of 0.249 s, before everything
    void setReverbDelay(float share) { set(reverbDelay_, share); }  // 0..1 of 0.249 s, further before the tail
    void setLength(float length) { set(length_, length); }          // 0..1 of the pattern's
    void setPattern(int pattern) { set(pattern_, pattern); }        // 0 off, 1..15

    bool isPending() const { return fade_.isPending(); }
    int longestPath() const;  // frames
    bool hasReflections() const { return hasReflections_; }

    // In place; the reflections are written only when there are any.
    void process(std::array<float*, 2> channels, std::array<float*, 2> reflections, int frames);

private:
    struct Line {
        WorkBuffer buffer;                  // a power of two, newest first
        int tail = 0, taps[tapCount] = {};  // frames ago
        float gains[tapCount] = {};
    };

    template <typename T>
    void set(Relaxed<T>& setting, T value) {
        if (setting == value) return;
        setting = value;
        fade_.request();
    }

    Relaxed<float> preDelay_ = 0.0f, reverbDelay_ = 0.0f, length_ = 1.0f;
    Relaxed<int> pattern_ = 0;
    float sampleRate_ = 44100;
    std::array<Line, 2> lines_;
    int position_ = 0;
    bool hasReflections_ = false;
    SwitchFade fade_{0};
};

}  // namespace Zov::N4
