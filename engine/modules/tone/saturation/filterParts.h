// What the two engines of the saturation filter and its saturator share. Left and right are two lanes in all of them.
#pragma once

#include <array>
#include <utility>

#include "engine/dsp/Lanes.h"
#include "engine/dsp/onePole.h"

namespace Zov::N4::saturation {

// Either a low-pass or a high-pass.
class Pole {
public:
    void tune(float hertz, float sampleRate) { k_ = bilinearOnePole(2 * hertz / sampleRate, 0.0002f); }
    void clear() { input_ = output_ = Lanes{}; }
    Lanes lowPass(Lanes x) { return output_ = (x + std::exchange(input_, x)) * k_.lowPassGain + k_.feedback * output_; }
    Lanes highPass(Lanes x) {
        return output_ = (x - std::exchange(input_, x)) * k_.highPassGain + k_.feedback * output_;
    }

private:
    BilinearOnePole k_{};
    Lanes input_{}, output_{};
};

// The weights of a cascade's input and of its four stages.
using Response = std::array<float, 5>;

struct FilterSettings {
    Response response{};
    float cutoff = 0;     // about 0..1 of half the sample rate
    float resonance = 0;  // 0..0.8
};

// Reaches a new cutoff within some fifty frames.
struct SmoothedCutoff {
    float value = 0.01f;
    float next(float target) { return value = 0.05f * target + 0.95f * value; }
};

}  // namespace Zov::N4::saturation
