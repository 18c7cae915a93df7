// The Fourier transform for one size. Only the constructor allocates; an object serves one thread at a time.
#pragma once

#include <complex>
#include <span>
#include <vector>

#include "engine/dsp/Lanes.h"

class Fourier {
public:
    using Complex = std::complex<float>;

    explicit Fourier(std::size_t size);  // a power of two, at least 4

    // In place, on `size` values. Neither scales: there and back gives `size` times what went in.
    void forward(std::span<Complex> values) { transform(values, 1); }  // with e^-i
    void back(std::span<Complex> values) { transform(values, -1); }    // with e^+i

private:
    struct Four {  // neighbouring values
        Lanes real, imaginary;
    };
    void transform(std::span<Complex> values, float sign);

    std::vector<std::size_t> reversed_;  // the numbers below size / 4 with their bits in reverse
    std::vector<Four> turns_;            // those of the stage that pairs values 4 h apart start at h
    std::vector<Four> work_;
};
