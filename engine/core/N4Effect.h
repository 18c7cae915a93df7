// Base of the audio effects: gliding parameters, and rest after the sound has died away.
#pragma once

#include <span>

#include "engine/dsp/Glide.h"
#include "framework/kxDSP.h"

namespace Zov::N4 {

// An effect works in place on the patch's channel buffers. `prepare` runs before the first `process` and never beside
// it; it sizes all buffers.
//
// setParameter() first calls kxDSP's, then writes what the signal path needs into targets, and calls changed() when
// glides shall follow.
class N4Effect : public kxDSP {
public:
    N4Effect(kxDSP* owner, kxStreamInfo* stream);
    bool prepare(kxStreamInfo* stream) override;

protected:
    // At the start of a block, for effects whose values glide alike. False when all stand still.
    bool startGlides(std::span<Glide* const> glides);

    // At the start of a block, keeping the flags: true when it needs no processing, since the input is silent, the tail
    // has run out and no work is pending.
    bool isResting(int frames, int& flags, bool pending = false);
    // At the end of a block with silent input, for effects that ring longer than the tail: audible output keeps them
    // running.
    void listenToTail(const float* left, const float* right, int frames);

    float sampleRate_ = 44100;
    float controlStep_ = 32 / 44100.f;  // share of its way that a glide covers per frame; at most 1 / largest block
    int tailLength_ = 8820;             // 200 ms in frames
    int tailRemaining_ = 0;
};

}  // namespace Zov::N4
