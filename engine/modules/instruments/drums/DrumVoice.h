// One note of the drum synthesizer: a hit that is calculated, and perhaps recorded, or the replay of a recording.
#pragma once

#include "engine/core/N4Voice.h"
#include "engine/modules/instruments/drums/DrumCache.h"

namespace Zov::N4 {

class DrumVoice : public N4Voice {
public:
    enum Mode { Plain, Recording, Replaying };

    void start(int key, float gain, Mode how);           // unless it replays, the caller starts the hit
    bool render(float* left, float* right, int frames);  // adds to both; false when it is over
    // Both give a recording up.
    void release(bool choked);
    void kill();

    DrumCache* cache = nullptr;  // the instrument's
    DrumHit hit;
    Mode mode = Plain;
    int glideKey = -1;
    bool isHeld = false;

private:
    bool replay(float* left, float* right, int frames);
    void fadeOut(State next, float factor);

    float gain_ = 0;
    std::span<const DrumCache::Frame> toReplay_;
    float fade_ = 1, fadeFactor_ = 1;  // of a replay
};

}  // namespace Zov::N4
