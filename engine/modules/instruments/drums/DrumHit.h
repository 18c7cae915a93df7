// One stroke: ten sound modules side by side. A copy goes on exactly as the original would have.
#pragma once

#include "engine/modules/instruments/drums/Cymbal.h"
#include "engine/modules/instruments/drums/Membrane.h"
#include "engine/modules/instruments/drums/NoiseGrains.h"
#include "engine/modules/instruments/drums/Rim.h"
#include "engine/modules/instruments/drums/kicks.h"

namespace Zov::N4 {

class DrumHit {
public:
    static constexpr int tickFrames = 32;  // modules end at multiples of it, counted from the start
    static constexpr float chokeFactor = 0.99f, killFactor = 0.95f;  // for each frame

    // Reads all values that it needs. Without waves only the membranes sound.
    void start(kxDSP& synth, const DrumStart& start);
    const DrumWaves* waves() const { return waves_; }  // have to stay while it sounds
    bool sounds() const { return sounds_; }

    // Writes up to `frames` frames, to the end of a tick at most, and tells how many. The first two lanes are left and
    // right.
    int render(Lanes (&out)[tickFrames], int frames);

    void glideTo(float pitch, float share) { nineKick_.glideTo(pitch, share); }
    void release(bool choked);
    void kill();

private:
    template <typename Visit>
    void forEachModule(Visit visit);  // visit(module, its block of parameters)
    void endQuietModules();

    Kick kick_;
    NineKick nineKick_;
    Membrane membranes_[2];
    NoiseGrains noises_[2];
    Cymbal cymbals_[3];
    Rim rim_;

    const DrumWaves* waves_ = nullptr;
    float tailFactor_ = 0;
    int framesToTick_ = 0;
    bool sounds_ = false;
};

}  // namespace Zov::N4
