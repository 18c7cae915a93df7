#include "engine/modules/instruments/drums/DrumCache.h"

namespace Zov::N4 {

void DrumCache::prepare(float sampleRate) {
    const std::lock_guard lock(preparing_);
    frames_.resize(static_cast<std::size_t>(10 * sampleRate));
    owner_ = AudioThread;
}

void DrumCache::beginRecording(const Sound& sound) {
    owner_.store(AudioThread, std::memory_order_relaxed);
    sound_ = sound;
    length_ = 0;
}

DrumCache::Recorded DrumCache::record(DrumHit& hit, Lanes (&out)[DrumHit::tickFrames], int frames) {
    const int room = static_cast<int>(frames_.size()) - length_;
    const int count = hit.render(out, std::min(frames, room));
    for (int i = 0; i < count; ++i) frames_[length_++] = {out[i][0], out[i][1]};
    const bool goesOn = hit.sounds() && count < room;
    if (!goesOn) owner_.store(Complete, std::memory_order_release);
    return {count, goesOn};
}

void DrumCache::handOver(const DrumHit& hit) {
    continuation_ = hit;
    continuedWaves_ = hit.waves();
    owner_.store(IdleCall, std::memory_order_release);
}

void DrumCache::continueRecording() {
    const std::lock_guard lock(preparing_);
    if (!isContinuing()) return;
    const RenderScope withoutDenormals;
    Lanes unheard[DrumHit::tickFrames];
    for (int done = 0; done < 2048; done += DrumHit::tickFrames)
        if (!record(continuation_, unheard, DrumHit::tickFrames).goesOn) return;
}

}  // namespace Zov::N4
