#include "engine/dsp/Fourier.h"

#include <bit>
#include <cassert>
#include <numbers>

Fourier::Fourier(std::size_t size) : reversed_(size / 4), turns_(size / 4), work_(size / 4) {
    assert(size >= 4 && std::has_single_bit(size));
    const std::size_t count = work_.size();
    for (std::size_t i = 1; i < count; ++i) reversed_[i] = reversed_[i / 2] / 2 + i % 2 * (count / 2);
    for (std::size_t half = 1; half < count; half *= 2) {
        for (std::size_t k = 0; k < 4 * half; ++k) {
            const double angle = -std::numbers::pi * static_cast<double>(k) / static_cast<double>(4 * half);
            turns_[half + k / 4].real[k % 4] = static_cast<float>(std::cos(angle));
            turns_[half + k / 4].imaginary[k % 4] = static_cast<float>(std::sin(angle));
        }
    }
}

// The way back is the way there with all imaginary parts negated before and after, which `sign` does.
void Fourier::transform(std::span<Complex> values, float sign) {
    const std::size_t count = work_.size();
    assert(values.size() == 4 * count);
    Four* const work = work_.data();

    // The first two stages need no products. They are done while the values are put in order.
    const Lanes alternate{1, -1, 1, -1};
    for (std::size_t i = 0; i < count; ++i) {
        const Complex &a = values[i], &b = values[i + 2 * count], &c = values[i + count], &d = values[i + 3 * count];
        const Lanes ab =
            Lanes{a.real(), a.real(), a.imag(), a.imag()} + Lanes{b.real(), b.real(), b.imag(), b.imag()} * alternate;
        const Lanes cd =
            Lanes{c.real(), c.real(), c.imag(), c.imag()} + Lanes{d.real(), d.real(), d.imag(), d.imag()} * alternate;
        work[reversed_[i]] = {
            Lanes{ab[0], ab[1], ab[0], ab[1]} + Lanes{cd[0], cd[3], cd[0], cd[3]} * Lanes{1, sign, -1, -sign},
            Lanes{ab[2], ab[3], ab[2], ab[3]} * sign + Lanes{cd[2], cd[1], cd[2], cd[1]} * Lanes{sign, -1, -sign, 1}};
    }

    for (std::size_t half = 1; half < count; half *= 2) {
        const Four* const turns = &turns_[half];
        for (Four* first = work; first != work + count; first += 2 * half) {
            for (std::size_t k = 0; k < half; ++k) {
                const Four a = first[k], b = first[k + half], turn = turns[k];
                const Lanes real = b.real * turn.real - b.imaginary * turn.imaginary;
                const Lanes imaginary = b.real * turn.imaginary + b.imaginary * turn.real;
                first[k] = {a.real + real, a.imaginary + imaginary};
                first[k + half] = {a.real - real, a.imaginary - imaginary};
            }
        }
    }

    for (std::size_t i = 0; i < count; ++i) {
        const Lanes real = work[i].real, imaginary = work[i].imaginary * sign;
        for (std::size_t k = 0; k < 4; ++k) values[4 * i + k] = {real[k], imaginary[k]};
    }
}
