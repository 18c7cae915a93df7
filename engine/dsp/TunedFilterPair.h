// Splits a signal into a low and a high band whose sum has the level of the input at every frequency.
#pragma once

// Two all-pass branches: their sum is the low band, their difference the high band.
class TunedFilterPair {
public:
    TunedFilterPair() { setPosition(0.5f); }
    void setPosition(float frequency);  // of the crossover, 0..1 of half the sample rate; keeps the states
    // The states don't fit a place far away, and a jump there bursts. So while sound runs, call this once a block,
    // which lasts `seconds`: it covers at most 30 octaves a second. True while there is still a way to go.
    bool travelTo(float frequency, float seconds);

    float process(float x) {  // the low band
        const double g = 0.5 * x - 1e-10;
        const double y1 = k1_ * (first_[0] - input_[0]) + input_[1] + k2_ * (first_[1] - g);
        const double z = k3_ * (second_[0] - input_[0]) + input_[1] + k4_ * (second_[1] - g);
        y2_ = b_ * (y2_ - z) + second_[0];
        input_[1] = input_[0];
        input_[0] = g;
        first_[1] = first_[0];
        first_[0] = y1;
        second_[1] = second_[0];
        second_[0] = z;
        return static_cast<float>(y1 + y2_);
    }
    float highBand() const { return static_cast<float>(first_[0] - y2_); }  // of the last sample

private:
    double input_[2] = {}, first_[2] = {}, second_[2] = {}, y2_ = 0;  // newest first
    double b_, k1_, k2_, k3_, k4_;
    float position_;
};
