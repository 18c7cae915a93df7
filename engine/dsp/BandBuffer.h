// An all-pole lattice filter: the resonances of a mouth or a cabinet, given as reflection coefficients.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

// Several sets of states take turns, each on every n-th sample. That gives the response that the coefficients have at
// an n-th of the sample rate, mirrored up through the band. `Sample` is float, or Lanes for channels side by side.
template <typename Sample = float>
class BandBuffer {
public:
    void resize(int order, int sets = 1) {  // always clears; allocates only to grow
        setSize_ = static_cast<std::size_t>(order) + 1;
        states_.resize(setSize_ * static_cast<std::size_t>(sets));
        clear();
    }
    void clear() {
        std::fill(states_.begin(), states_.end(), Sample{});
        set_ = 0;
    }

    // `coefficients`: as many as the order. Stable while all lie between -1 and 1, and they may change at any time.
    Sample filterSample(Sample x, std::span<const float> coefficients) {
        set_ += setSize_;
        if (set_ == states_.size()) set_ = 0;
        Sample* const state = &states_[set_];
        for (std::size_t i = coefficients.size(); i-- > 0;) {
            const float k = coefficients[i];
            const Sample past = state[i];
            x -= k * past;
            state[i + 1] = k * x + past;
        }
        return state[0] = x;
    }

private:
    std::vector<Sample> states_;
    std::size_t setSize_ = 0, set_ = 0;  // in states
};

// How many sets keep coefficients for speech, which are made for some 15 kHz, in tune at a sample rate.
struct LatticeRate {
    explicit LatticeRate(float sampleRate) {
        for (; sampleRate > 64000; sampleRate /= 2) sets *= 2;
        high = sampleRate > 46000;
    }

    int sets = 3;
    bool high;  // each set runs at 16 kHz, not at 14.7: 48 kHz and its multiples
};
