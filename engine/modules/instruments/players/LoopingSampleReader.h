// Plays a sample from its start at one speed, around its loop if it has one, with straight lines between frames.
#pragma once

#include <cstdint>

#include "engine/content/Sample.h"

namespace Zov::N4 {

// The sample has to stay for as long as next() is called. Audio thread.
class LoopingSampleReader {
public:
    struct Frame {
        float left = 0, right = 0;  // the same unless the sample has two channels
    };

    // `semitones` above the recorded pitch; at most 4,096 frames are taken in one step.
    void start(const Sample& sample, float semitones, float outputRate);
    void transpose(float semitones);
    bool stopped() const { return !sample_; }  // also before the first start

    // The value one step further on; zeros once stopped.
    Frame next() {
        fraction_ += rate_;
        if (fraction_ >= 1) advance();
        return {previous_.left + (current_.left - previous_.left) * fraction_,
                previous_.right + (current_.right - previous_.right) * fraction_};
    }

private:
    void advance() {
        const int whole = static_cast<int>(fraction_);
        fraction_ -= static_cast<float>(whole);
        frame_ += whole;
        if (frame_ >= end_) return passEnd();
        previous_ = whole == 1 ? current_ : read(frame_ - 1);
        current_ = read(frame_);
    }
    void passEnd();
    Frame read(std::int64_t frame) const {
        const std::int64_t left = frame * channels_, right = left + (channels_ == 2);
        if (floats_) return {floats_[left], floats_[right]};
        return {static_cast<float>(ints_[left]) * 0x1p-15f, static_cast<float>(ints_[right]) * 0x1p-15f};
    }

    const Sample* sample_ = nullptr;
    const float* floats_ = nullptr;
    const std::int16_t* ints_ = nullptr;
    int channels_ = 1, end_ = 0;
    std::int64_t frame_ = 0;  // of current_
    float fraction_ = 0, rate_ = 0;
    Frame previous_, current_;
};

}  // namespace Zov::N4
