#include "engine/modules/instruments/players/LoopingSampleReader.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4 {

void LoopingSampleReader::start(const Sample& sample, float semitones, float outputRate) {
    sample_ = &sample;
    floats_ = sample.floats();
    ints_ = sample.ints();
    channels_ = sample.channels;
    end_ = sample.loopLength != 0 ? sample.loopEnd : sample.frames;
    frame_ = -1;
    fraction_ = 1;
    const float rate = std::exp2(semitones / 12) * sample.rate / outputRate;
    rate_ = rate > 0 ? std::min(rate, 4096.0f) : 0;  // 0 also for what isn't a number
    previous_ = current_ = read(0);
}

void LoopingSampleReader::transpose(float semitones) {
    rate_ = std::min(rate_ * std::exp2(semitones / 12), 4096.0f);
}

void LoopingSampleReader::passEnd() {
    const int loopLength = sample_->loopLength, loopStart = end_ - loopLength;
    if (loopLength == 0) {
        *this = {};
        return;
    }
    frame_ = loopStart + (frame_ - end_) % loopLength;
    previous_ = read(frame_ == loopStart ? end_ - 1 : frame_ - 1);
    current_ = read(frame_);
}

}  // namespace Zov::N4
