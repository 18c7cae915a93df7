// Adds a distorted copy to a filter's output, in one of six ways.
#pragma once

#include <cmath>

#include "engine/modules/tone/saturation/filterParts.h"

namespace Zov::N4::saturation {

class Saturator {
public:
    enum Type { Resample, BitCrush, Rectify, HardClip, Distort, Overdrive, None };

    explicit Saturator(float sampleRate = 44100) : sampleRate_(sampleRate) {}

    Type type() const { return type_; }
    void setType(Type type, bool clear);                // setDrive() has to follow
    void setDrive(float drive);                         // 0..1
    float filterGain() const { return gains_.filter; }  // for the input of the filter in front

    Lanes process(Lanes x) {
        if (gliding_) glideOffsets();
        const Lanes lows = lowPass_.lowPass(x);
        // Bit Crush has two large offsets that cancel: the first sum, a float, has no room for the signal's low bits.
        const Lanes shifted = type_ == Resample ? Lanes{} : lows * gains_.clipper + before_;
        const Lanes clipped = 2 * limited(shifted + after_, 1);
        const Lanes distorted = magnitude(lows * gains_.rectifier) + (12 - clipped * clipped) * clipped * 0.015f;
        const Lanes y = x * gains_.clean + dcBlocker_.highPass(distorted);
        if (type_ != Resample) return y * gains_.output;

        holdPhase_ += holdRate_;
        if (holdPhase_ >= 0.5f) {
            held_ = y;
            --holdPhase_;
        }
        return held_;
    }

private:
    struct Gains {
        float clean = 0, clipper = 0, rectifier = 0, output = 1, filter = 1;
    };

    void glideOffsets() {
        before_ -= before_ * 0.0001f;
        after_ += (bias_ - after_) * 0.0001f;
        gliding_ = std::abs(before_) > 0.0001f || std::abs(bias_ - after_) > 0.0001f;
        if (gliding_) return;
        before_ = 0;
        after_ = bias_;
    }

    float sampleRate_;
    Type type_ = None;
    Gains gains_;
    float before_ = 0, after_ = 0;  // offsets, which glide to 0 and to the type's bias
    float bias_ = 0;
    bool gliding_ = false;
    float holdRate_ = 0, holdPhase_ = 0;
    Lanes held_{};
    Pole lowPass_, dcBlocker_;
};

}  // namespace Zov::N4::saturation
