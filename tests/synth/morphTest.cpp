#include "synth/Morph.h"

#include <gtest/gtest.h>

namespace {

using namespace Zov::Spectral;

MorphBlock corner() {
    MorphBlock block;  // right along the bottom, then up
    block.insertPoint(0, {0, 0});
    block.insertPoint(1, {1, 0});
    block.insertPoint(2, {1, 0.5f});
    return block;
}

TEST(MorphPath, TimeGoesByLengthAndSpeed) {
    MorphBlock block = corner();
    EXPECT_FLOAT_EQ(block.pointOnPath(0).x, 0);
    EXPECT_FLOAT_EQ(block.pointOnPath(1.0f / 3).x, 0.5f);
    EXPECT_FLOAT_EQ(block.pointOnPath(5.0f / 6).y, 0.25f);
    EXPECT_FLOAT_EQ(block.pointOnPath(1).y, 0.5f);

    EXPECT_TRUE(block.setSpeed(0, 0.75f));  // twice as fast: both segments take the same time
    EXPECT_FALSE(block.setSpeed(2, 0.75f));
    EXPECT_FLOAT_EQ(block.pointOnPath(0.25f).x, 0.5f);
    const MorphSegments segments(block);
    EXPECT_FLOAT_EQ(segments.end[0], 0.5f);
    EXPECT_FLOAT_EQ(segments.end[1], 1);
    EXPECT_EQ(segments.share[2], 0);
}

TEST(MorphPath, HeightAboveX) {
    MorphBlock block;
    block.insertPoint(0, {0.2f, 0});
    block.insertPoint(1, {0.6f, 1});
    EXPECT_FLOAT_EQ(block.pointAbove(0.4f).y, 0.5f);
    EXPECT_FLOAT_EQ(block.pointAbove(0).y, 0);
    EXPECT_FLOAT_EQ(block.pointAbove(1).y, 1);
    EXPECT_FLOAT_EQ(block.pointAbove(1).x, 1);
}

TEST(MorphPath, PointsStayWithinTheirNumber) {
    MorphBlock block = corner();
    EXPECT_FALSE(block.insertPoint(4, {0, 0}));
    EXPECT_FALSE(block.insertPoint(-1, {0, 0}));
    EXPECT_TRUE(block.removePoint(1));
    EXPECT_FLOAT_EQ(block.x[1], 1);
    EXPECT_FLOAT_EQ(block.y[1], 0.5f);
    EXPECT_FALSE(block.removePoint(2));
    while (block.pointCount < pathCapacity) EXPECT_TRUE(block.insertPoint(1, {0.5f, 0.5f}));
    EXPECT_FALSE(block.insertPoint(1, {0.5f, 0.5f}));
}

TEST(MorphTravel, GoesAllWays) {
    const MorphBlock block = corner();
    const auto places = [&block](int loop) {
        MorphTravel travel;
        std::vector<int> eighths;
        for (int i = 0; i < 10; ++i) eighths.push_back(static_cast<int>(8 * travel.advance(0.25f, loop, block)));
        return eighths;
    };
    EXPECT_EQ(places(MorphTravel::Forward), (std::vector{2, 4, 6, 0, 2, 4, 6, 0, 2, 4}));
    EXPECT_EQ(places(MorphTravel::Reverse), (std::vector{6, 4, 2, 8, 6, 4, 2, 8, 6, 4}));
    EXPECT_EQ(places(MorphTravel::Bounce), (std::vector{2, 4, 6, 8, 6, 4, 2, 0, 2, 4}));
    EXPECT_EQ(places(MorphTravel::Once), (std::vector{2, 4, 6, 8, 8, 8, 8, 8, 8, 8}));
    for (const int place : places(MorphTravel::Random)) EXPECT_TRUE(place >= 0 && place <= 8);
}

TEST(MorphField, BlendsOnlyStoredCorners) {
    MorphBlock block;
    EXPECT_FALSE(block.blend({0.5f, 0.5f}));
    block.marks[1] = 1;
    block.corners[1][0] = 0.25f;
    EXPECT_FALSE(block.blend({0.1f, 0.9f}));  // alone it speaks only for its own place
    EXPECT_FLOAT_EQ((*block.blend({0, 1}))[0], 0.25f);
    block.marks[2] = 1;
    block.corners[2][0] = 0.75f;
    EXPECT_FLOAT_EQ((*block.blend({0.5f, 0.2f}))[0], 0.5f);
    EXPECT_FALSE(block.blend({0.5f, 0}));
}

}  // namespace
