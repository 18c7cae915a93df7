#include "engine/dsp/BandBuffer.h"

#include <gtest/gtest.h>

#include "engine/dsp/Lanes.h"
#include "engine/dsp/Noise.h"

namespace {

TEST(BandBuffer, IsTheAllPoleFilterOfItsCoefficientsStretchedByItsSets) {
    const float k[] = {-0.7f, 0.5f};
    for (const int sets : {1, 3}) {
        BandBuffer<> mono;
        BandBuffer<Lanes> wide;
        mono.resize(2, sets);
        mono.filterSample(100, k);
        mono.resize(2, sets);
        wide.resize(2, sets);
        Noise noise;
        std::vector<float> y(2 * sets);
        for (int i = 0; i < 100; ++i) {
            const float x = noise.bipolar();
            y.push_back(x - k[0] * (1 + k[1]) * y[y.size() - sets] - k[1] * y[y.size() - 2 * sets]);
            ASSERT_NEAR(mono.filterSample(x, k), y.back(), 1e-5);
            ASSERT_NEAR(wide.filterSample(Lanes{0, x}, k)[1], y.back(), 1e-5);
        }
    }
}

TEST(BandBuffer, KeepsEachSetNearFifteenKilohertz) {
    for (const float rate : {44100.f, 48000.f, 88200.f, 96000.f, 192000.f}) {
        const LatticeRate lattice(rate);
        EXPECT_EQ(rate / lattice.sets, lattice.high ? 16000 : 14700);
    }
}

}  // namespace
