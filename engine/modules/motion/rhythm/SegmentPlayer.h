// Plays a piece of a running recording for the beat cutter: straight, scratched, or as a short loop.
#pragma once

#include "engine/modules/motion/common/StereoFrame.h"

namespace Zov::N4 {

class SegmentPlayer {
public:
    struct Segment {
        int length = 0;    // frames, without the fade at its end
        double delay = 0;  // at its start, in whole frames
        double speed = 1, speedStep = 0;
        StereoFrame gains{};
        int firstLoop = 0;  // frames; 0: no loop
        float loopFactor = 1,
              loopSpeed = 1;  // of the loop's length against the one that is set; of the speed per round
    };

    explicit SegmentPlayer(float sampleRate = 44100)
        : fadeStep_(1 / std::floor(sampleRate / 1000)), dcCorner_(100 / sampleRate), longLoop_(0.02f * sampleRate) {}

    void takeOver(SegmentPlayer& other, const Segment& segment) {
        other.segment_.length = 0;
        dc_ = other.dc_;
        segment_ = segment;
        loopStart_ = segment.delay;
        untilLoop_ = segment.firstLoop;
        fade_ = 0;
    }

    bool isSilent() const { return segment_.length <= 1 && fade_ <= fadeStep_; }

    // Once for each frame that the ring has taken.
    StereoFrame next(const StereoRing& ring, float loopLength) {
        Segment& s = segment_;
        if (s.length > 1) {
            --s.length;
            fade_ = std::min(fade_ + fadeStep_, 1.0f);
        } else if (fade_ > fadeStep_) {
            fade_ -= fadeStep_;
        } else {
            return StereoFrame{};
        }
        if (untilLoop_ > 0 && --untilLoop_ == 0) loop(ring, loopLength * s.loopFactor);
        const StereoFrame x = ring.at(s.delay);
        s.speed += s.speedStep;
        s.delay = std::max(s.delay + 1 - s.speed, 0.0);
        ++loopStart_;
        dc_ += (x - dc_) * dcCorner_;
        return s.gains * fade_ * (x - dc_);
    }

private:
    // The jump goes into the DC blocker, so that it doesn't click; less so in short loops, whose buzz it is.
    void loop(const StereoRing& ring, float length) {
        Segment& s = segment_;
        untilLoop_ = static_cast<int>(std::max(length, 0.05f * longLoop_));
        const float share = std::min(static_cast<float>(untilLoop_) / longLoop_, 1.0f);
        const double start = loopStart_ + (s.delay - std::floor(s.delay));
        dc_ -= share * share * (ring.at(s.delay) - ring.at(start));
        s.delay = start;
        s.speed = std::min(s.speed * s.loopSpeed, 4.0);
    }

    float fadeStep_, dcCorner_, longLoop_;  // a millisecond; 16 Hz; 20 ms
    Segment segment_;                       // what is left of it
    double loopStart_ = 0;                  // as a delay
    int untilLoop_ = 0;
    float fade_ = 0;
    StereoFrame dc_{};
};

}  // namespace Zov::N4
