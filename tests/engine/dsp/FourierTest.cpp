#include "engine/dsp/Fourier.h"

#include <gtest/gtest.h>

#include <numbers>

#include "engine/dsp/Noise.h"
#include "tests/support/RealTimeGuard.h"

namespace {

TEST(Fourier, GivesThePlainSumsBothWaysWithoutAllocating) {
    for (const std::size_t size : {4, 8, 32, 512}) {
        Noise noise;
        std::vector<Fourier::Complex> input(size);
        for (auto& value : input) value = {noise.bipolar(), noise.bipolar()};
        auto there = input, back = input;
        Fourier fourier(size);
        {
            const RealTimeGuard guard;
            fourier.forward(there);
            fourier.back(back);
        }
        for (std::size_t bin = 0; bin < size; ++bin) {
            std::complex<double> sum;
            for (std::size_t i = 0; i < size; ++i)
                sum += std::complex<double>(input[i]) * std::polar(1.0, -2 * std::numbers::pi * bin * i / size);
            ASSERT_LT(std::abs(sum - std::complex<double>(there[bin])), 2e-5) << size << " " << bin;
            ASSERT_LT(std::abs(sum - std::complex<double>(back[(size - bin) % size])), 2e-5) << size << " " << bin;
        }
    }
}

}  // namespace
