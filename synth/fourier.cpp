#include "synth/fourier.h"

#include <numbers>
#include <vector>

namespace Zov::Spectral {

void transform(std::span<std::complex<float>> values, bool back) {
    using Complex = std::complex<float>;
    const std::size_t size = values.size();
    for (std::size_t i = 1, j = 0; i < size; ++i) {  // j is i with its bits in reverse
        std::size_t bit = size >> 1;
        for (; j & bit; bit >>= 1) j ^= bit;
        j ^= bit;
        if (i < j) std::swap(values[i], values[j]);
    }
    std::vector<Complex> turns(size / 2);
    const double angle = (back ? 2 : -2) * std::numbers::pi / static_cast<double>(size);
    for (std::size_t i = 0; i < turns.size(); ++i) turns[i] = Complex(std::polar(1.0, angle * static_cast<double>(i)));

    for (std::size_t half = 1; half < size; half *= 2) {
        const std::size_t stride = size / (2 * half);
        for (std::size_t start = 0; start < size; start += 2 * half) {
            for (std::size_t k = 0; k < half; ++k) {
                Complex &a = values[start + k], &b = values[start + k + half];
                const Complex t = turns[k * stride];
                const Complex turned(b.real() * t.real() - b.imag() * t.imag(),
                                     b.real() * t.imag() + b.imag() * t.real());
                b = a - turned;
                a += turned;
            }
        }
    }
}

}  // namespace Zov::Spectral
