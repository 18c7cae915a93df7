// Cuts a stereo signal into overlapping windows, lets their spectra be changed, and joins them again.
#pragma once

#include <array>

#include "engine/dsp/Fourier.h"
#include "engine/modules/motion/common/StereoFrame.h"

namespace Zov::N4 {

// With spectra left as they are, the output is 2.25 times the input, `size` frames later.
class OverlapFFT {
public:
    static constexpr int size = 2048, overlap = 3, hop = size / overlap;
    struct Bin {
        StereoFrame real, imaginary;
    };
    using Spectrum = std::array<Bin, size / 2>;  // from 0 Hz up; the bin at half the sample rate passes unchanged

    OverlapFFT();
    void reset();

    // Calls processSpectrum(Spectrum&) when this frame fills a window.
    template <typename Process>
    StereoFrame process(StereoFrame x, Process processSpectrum) {
        Fourier::Complex y;
        for (Window& window : windows_) {
            Fourier::Complex& value = window.values[window.position];
            const float weight = weights_[window.position];
            y += weight * value;
            value = {weight * x[0], weight * x[1]};
            if (++window.position < size) continue;
            window.position = 0;
            analyse(window.values);
            processSpectrum(spectrum_);
            synthesize(window.values);
        }
        return StereoFrame{y.real(), y.imag()};
    }

private:
    // One transform serves both channels: left is the real part, right the imaginary one.
    using Values = std::array<Fourier::Complex, size>;
    struct Window {
        Values values;  // input before the position, output from there on
        std::size_t position = 0;
    };

    void analyse(Values& values);
    void synthesize(Values& values);

    Fourier fourier_{size};
    std::array<float, size> weights_;
    std::array<Window, overlap> windows_;
    Spectrum spectrum_;
};

}  // namespace Zov::N4
