#include "engine/core/N4Effect.h"

#include <algorithm>

namespace Zov::N4 {

N4Effect::N4Effect(kxDSP* owner, kxStreamInfo* stream) : kxDSP(owner, stream) {
    N4Effect::prepare(stream);
}

bool N4Effect::prepare(kxStreamInfo* stream) {
    kxDSP::prepare(stream);
    if (stream) {
        sampleRate_ = stream->sampleRate();
        controlStep_ = std::min(32 / sampleRate_, 1 / static_cast<float>(std::max(stream->maxBlockSize(), 1)));
        tailLength_ = static_cast<int>(0.2f * sampleRate_);
    }
    tailRemaining_ = 0;
    return true;
}

bool N4Effect::startGlides(std::span<Glide* const> glides) {
    if (!takeChange()) return false;
    bool moving = false;
    for (Glide* glide : glides) moving |= glide->start(controlStep_);
    if (moving) changed();
    return moving;
}

bool N4Effect::isResting(int frames, int& flags, bool pending) {
    using namespace zovPlugin;
    if (!(flags & ProcessFlags::InputSilent)) {
        tailRemaining_ = tailLength_;
    } else if (tailRemaining_ > 0) {
        tailRemaining_ -= frames;
    } else if (!pending) {
        flags |= ProcessFlags::OutputSilent;
        return true;
    }
    flags &= ~ProcessFlags::OutputSilent;
    return false;
}

void N4Effect::listenToTail(const float* left, const float* right, int frames) {
    const auto audible = [](float sample) { return std::abs(sample) > 1e-6f; };
    if (std::any_of(left, left + frames, audible) || std::any_of(right, right + frames, audible))
        tailRemaining_ = tailLength_;
}

}  // namespace Zov::N4
