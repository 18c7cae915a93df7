// Tremolo and auto-pan of an amplifier: a soft wave, or a lamp that goes on and off.
#pragma once

#include "engine/core/N4Effect.h"

namespace Zov::N4 {

class VintageTremolo final : public N4Effect {
public:
    enum { Depth, Sync, Rate, Shape, SyncPhase, Mode };

    VintageTremolo(kxDSP* owner, kxStreamInfo* stream);

private:
    void reset() override;
    void update() override;
    void rest(int frames) override;
    void render(const Block& block) override;

    bool synced_ = false, square_ = false;
    double phase_ = 0, phaseStep_ = 0, rightOffset_ = 0;  // cycles
    float gains_[2] = {1, 1};
    Glide sineDepth_{glides_};
    float low_ = 1, duty_ = 0, rise_ = 0, fall_ = 0;  // of the square: its lower level, and the share of a cycle above
};

}  // namespace Zov::N4
