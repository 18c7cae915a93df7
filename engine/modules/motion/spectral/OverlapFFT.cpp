#include "engine/modules/motion/spectral/OverlapFFT.h"

#include <numbers>

namespace Zov::N4 {

OverlapFFT::OverlapFFT() {
    for (std::size_t i = 0; i < size; ++i) {
        const double angle = 2 * std::numbers::pi * static_cast<double>(i) / size;
        weights_[i] = static_cast<float>((1 - std::cos(angle)) / std::sqrt(2.0 * size));
    }
    reset();
}

void OverlapFFT::reset() {
    for (std::size_t i = 0; i < overlap; ++i) {
        windows_[i].values.fill(0);
        windows_[i].position = i * size / overlap;
    }
}

// A real signal's spectrum is its own conjugate mirror image: that tells the two channels apart.
void OverlapFFT::analyse(Values& values) {
    fourier_.forward(values);
    for (std::size_t k = 0; k < spectrum_.size(); ++k) {
        const Fourier::Complex &bin = values[k], &mirror = values[(size - k) % size];
        spectrum_[k] = {0.5f * StereoFrame{bin.real() + mirror.real(), bin.imag() + mirror.imag()},
                        0.5f * StereoFrame{bin.imag() - mirror.imag(), mirror.real() - bin.real()}};
    }
}

void OverlapFFT::synthesize(Values& values) {
    for (std::size_t k = 0; k < spectrum_.size(); ++k) {
        const auto [real, imaginary] = spectrum_[k];
        values[k] = {real[0] - imaginary[1], real[1] + imaginary[0]};
        values[(size - k) % size] = {real[0] + imaginary[1], real[1] - imaginary[0]};
    }
    fourier_.back(values);
}

}  // namespace Zov::N4
