// Bends the pitch of what passes, by a delay that an LFO moves or by two readers that take turns.
#pragma once

#include <cmath>
#include <utility>

#include "engine/dsp/DelayRing.h"
#include "engine/dsp/Glide.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/sines.h"

namespace Zov::N4 {

class DelayModulator {
public:
    // Named after what the pitch does; the delay follows its integral.
    enum Mode { Off, Sine, Square, SampleAndHold, Saw, Pitch };

    explicit DelayModulator(Glides& glides) : depth_(glides) {}

    void prepare(float sampleRate) {
        sampleRate_ = sampleRate;
        line_.resize(static_cast<int>(sampleRate) + 1);
        halfWindow_ = std::floor(0.033f * sampleRate);
        phase_ = reader_ = held_ = nextHeld_ = 0;
        noise_.restart();
    }

    // `depth` 0..1 with nothing in the middle: up to a second of delay, or an octave either way.
    void set(int mode, float hertz, float depth) {
        mode_ = mode;
        phaseStep_ = hertz / sampleRate_;
        if (phaseStep_ == 0) phase_ = 0.5f;  // where the pitch is shifted as the depth tells
        const float square = (1 - 2 * depth) * (1 - 2 * depth), ratio = std::exp2(1 - 2 * depth);
        depth_.target = square * square * sampleRate_;
        drift_ = 1 - ratio;
        driftSweep_ = ratio - 1 / ratio;
    }

    bool isOn() const { return mode_ != Off; }
    void listen(float x) {  // in place of process() while it is off
        line_.push(x);
        depth_.next();
    }

    float process(float x) {
        listen(x);
        const float shape = nextShape();
        if (mode_ != Pitch) return line_.linear(shape * depth_.current);

        reader_ += drift_ + shape * driftSweep_;
        if (reader_ < 0) reader_ += 2 * halfWindow_;
        if (reader_ >= 2 * halfWindow_) reader_ -= 2 * halfWindow_;
        const float own = line_.linear(reader_);
        const float other = line_.linear(reader_ >= halfWindow_ ? reader_ - halfWindow_ : reader_ + halfWindow_);
        return own + (other - own) * smoothStep(std::abs(reader_ / halfWindow_ - 1));
    }

private:
    float nextShape() {  // 0..1
        phase_ += phaseStep_;
        if (phase_ >= 1) {
            phase_ -= 1;
            if (mode_ == SampleAndHold) held_ = std::exchange(nextHeld_, noise_.unit());
        }
        const float triangle = phase_ <= 0.5f ? 2 * phase_ : 2 - 2 * phase_;
        switch (mode_) {
            case Square: return triangle;
            case SampleAndHold: return held_ + (nextHeld_ - held_) * phase_;
            case Saw: return (2 * phase_ - 1) * (2 * phase_ - 1);
            default: return smoothStep(triangle);
        }
    }

    int mode_ = Off;
    float sampleRate_ = 44100, phase_ = 0, phaseStep_ = 0, held_ = 0, nextHeld_ = 0;
    Glide depth_;                        // frames
    float halfWindow_ = 1, reader_ = 0;  // frames
    float drift_ = 0, driftSweep_ = 0;   // of the reader in a frame: at shape 0, and what shape 1 adds
    DelayRing line_;
    Noise noise_;
};

}  // namespace Zov::N4
