#include "engine/modules/instruments/drums/DrumVoice.h"

namespace Zov::N4 {

void DrumVoice::start(int key, float gain, Mode how) {
    note = key;
    glideKey = -1;
    isHeld = true;
    mode = how;
    gain_ = gain;
    fade_ = fadeFactor_ = 1;
    if (mode == Replaying) toReplay_ = cache->frames();
}

bool DrumVoice::render(float* left, float* right, int frames) {
    score = 1 + priority;
    if (mode == Replaying) return replay(left, right, frames);
    Lanes sound[DrumHit::tickFrames];
    for (int done = 0; done < frames;) {
        DrumCache::Recorded piece;
        if (mode == Recording) {
            piece = cache->record(hit, sound, frames - done);
        } else {
            piece.frames = hit.render(sound, frames - done);
            piece.goesOn = hit.sounds();
        }
        for (int i = 0; i < piece.frames; ++i, ++done) {
            left[done] += gain_ * sound[i][0];
            right[done] += gain_ * sound[i][1];
        }
        if (!piece.goesOn) return false;
    }
    return true;
}

bool DrumVoice::replay(float* __restrict left, float* __restrict right, int frames) {
    constexpr float unheard = 0.000001f;
    int i = 0;
    for (; i < std::min<int>(frames, toReplay_.size()) && fade_ > unheard; ++i) {
        left[i] += fade_ * gain_ * toReplay_[i].left;
        right[i] += fade_ * gain_ * toReplay_[i].right;
        fade_ *= fadeFactor_;
    }
    toReplay_ = toReplay_.subspan(i);
    return !toReplay_.empty() && fade_ > unheard;
}

void DrumVoice::release(bool choked) {
    fadeOut(Released, DrumHit::chokeFactor);
    hit.release(choked);
}

void DrumVoice::kill() {
    fadeOut(Stopped, DrumHit::killFactor);
    hit.kill();
    isHeld = false;  // no key may glide what is about to end
}

void DrumVoice::fadeOut(State next, float factor) {
    if (mode == Recording) mode = Plain;
    state = std::min<int>(state, next);
    fadeFactor_ = std::min(fadeFactor_, factor);
}

}  // namespace Zov::N4
