// Splits a signal into a low and a high band whose sum has the level of the input at every frequency.
#pragma once

#include "engine/dsp/Lanes.h"

// Two all-pass branches: their sum is the low band, their difference the high band.
class FilterPairTuning {
public:
    FilterPairTuning() { setPosition(0.5f); }
    void setPosition(float frequency);  // of the crossover, 0..1 of half the sample rate; keeps the states
    // The states don't fit a place far away, and a jump there bursts. So while sound runs, call this once a block,
    // which lasts `seconds`: it covers at most 30 octaves a second. True while there is still a way to go.
    bool travelTo(float frequency, float seconds);

protected:
    template <typename Value>
    struct Branches {
        Value input[2] = {}, first[2] = {}, second[2] = {}, secondOut = {};  // newest first

        Value low() const { return first[0] + secondOut; }
        Value high() const { return first[0] - secondOut; }
    };

    template <typename Value>
    void run(Branches<Value>& b, Value x) const {
        const Value g = 0.5 * x - 1e-10;
        const Value first = k1_ * (b.first[0] - b.input[0]) + b.input[1] + k2_ * (b.first[1] - g);
        const Value second = k3_ * (b.second[0] - b.input[0]) + b.input[1] + k4_ * (b.second[1] - g);
        b = {{g, b.input[0]}, {first, b.first[0]}, {second, b.second[0]}, b_ * (b.secondOut - second) + b.second[0]};
    }

private:
    double b_, k1_, k2_, k3_, k4_;
    float position_;
};

class TunedFilterPair : public FilterPairTuning {
public:
    float process(float x) {  // the low band
        run<double>(branches_, x);
        return static_cast<float>(branches_.low());
    }
    float highBand() const { return static_cast<float>(branches_.high()); }  // of the last sample

private:
    Branches<double> branches_;
};

// The same for the first two lanes, at the cost of one.
class StereoFilterPair : public FilterPairTuning {
public:
    Lanes process(Lanes x) {
        run(branches_, __builtin_convertvector(__builtin_shufflevector(x, x, 0, 1), Doubles));
        return asLanes(branches_.low());
    }
    Lanes highBand() const { return asLanes(branches_.high()); }

private:
    using Doubles = double __attribute__((vector_size(16)));
    static Lanes asLanes(Doubles x) { return Lanes{static_cast<float>(x[0]), static_cast<float>(x[1])}; }

    Branches<Doubles> branches_;
};
