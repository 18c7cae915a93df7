// Random numbers of one module's own, so that equal modules sound alike and a song renders the same twice.
#pragma once

#include <cstdint>

class Noise {
public:
    static constexpr int largest = 32767;

    explicit Noise(std::uint32_t seed = 1) : seed_(seed), state_(seed) {}
    void restart() { state_ = seed_; }  // in prepare()

    int next() {  // 0..32767
        state_ = state_ * 747796405u + 2891336453u;
        // The upper bits of the state choose a shift: neighbouring seeds and successive draws are unrelated.
        const std::uint32_t mixed = ((state_ >> ((state_ >> 28) + 4)) ^ state_) * 277803737u;
        return static_cast<int>(mixed >> 17);
    }
    float unit() { return static_cast<float>(next()) * (1.0f / largest); }         // 0..1
    float bipolar() { return static_cast<float>(next()) * (2.0f / largest) - 1; }  // -1..1

private:
    std::uint32_t seed_, state_;
};
