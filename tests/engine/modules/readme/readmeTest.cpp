#include <gtest/gtest.h>

#include <cmath>

#include "engine/core/N4Instance.h"

using namespace Zov::N4;

TEST(Readme, ItsModuleSoundsInItsPatch) {
    kxStreamInfo stream;
    N4Instance instance(nullptr, nullptr, &stream);
    const auto patch =
        parseXml(R"(<N4Patch><N4Part Type="SoftDrive" id="drive"><Drive>0.8</Drive></N4Part></N4Patch>)");
    ASSERT_TRUE(patch && instance.createPatch(*patch));

    std::vector<float> left(256, 0.05f), right(256, -0.05f);
    float* const channels[] = {left.data(), right.data()};
    int flags = 0;
    instance.process(channels, channels, 256, flags, 0);
    EXPECT_NEAR(left.back(), std::tanh(0.05 * std::pow(10, 36 * 0.64 / 20)), 1e-4);
    EXPECT_EQ(right.back(), -left.back());
}
