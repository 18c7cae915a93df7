#include "synth/fourier.h"

#include <numbers>
#include <utility>
#include <vector>

namespace Zov::Spectral {
namespace {

using Complex = std::complex<float>;

// Takes `half` pairs apart. The two halves never overlap, which lets the compiler work on several pairs at once.
inline void combine(Complex* __restrict first, Complex* __restrict second, const Complex* __restrict turns,
                    std::size_t half) {
    for (std::size_t k = 0; k < half; ++k) {
        const float re = second[k].real() * turns[k].real() - second[k].imag() * turns[k].imag();
        const float im = second[k].real() * turns[k].imag() + second[k].imag() * turns[k].real();
        second[k] = {first[k].real() - re, first[k].imag() - im};
        first[k] = {first[k].real() + re, first[k].imag() + im};
    }
}

}  // namespace

void transform(std::span<Complex> values, bool back) {
    const std::size_t size = values.size();
    for (std::size_t i = 1, j = 0; i < size; ++i) {  // j is i with its bits in reverse
        std::size_t bit = size >> 1;
        for (; j & bit; bit >>= 1) j ^= bit;
        j ^= bit;
        if (i < j) std::swap(values[i], values[j]);
    }
    // The turns of a stage are every other one of the next.
    std::vector<Complex> turns(size / 2), stage(size / 2);
    const double angle = (back ? 2 : -2) * std::numbers::pi / static_cast<double>(size);
    for (std::size_t i = 0; i < turns.size(); ++i) turns[i] = Complex(std::polar(1.0, angle * static_cast<double>(i)));
    for (std::size_t half = 1; half < size; half *= 2) {
        for (std::size_t k = 0; k < half; ++k) stage[k] = turns[k * (size / 2 / half)];
        for (std::size_t start = 0; start < size; start += 2 * half)
            combine(&values[start], &values[start + half], stage.data(), half);
    }
}

}  // namespace Zov::Spectral
