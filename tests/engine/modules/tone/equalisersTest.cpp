#include <gtest/gtest.h>

#include <cstring>

#include <cmath>

#include "framework/keyedData.h"
#include "tests/engine/modules/rig/SetModule.h"
#include "tests/support/signals.h"

using namespace zovPlugin;

namespace {

std::vector<float> curveOf(RunningModule& module, int key) {
    const auto bytes = askBytes(*module, key);
    std::vector<float> curve(bytes.size() / sizeof(float));
    if (!curve.empty()) std::memcpy(curve.data(), bytes.data(), bytes.size());
    return curve;
}

double hzAt(int point, int points = 511) {
    return 20 * std::pow(1000, static_cast<double>(point) / points);
}

TEST(ParametricEQ, DoesWhatItsCurveShows) {
    SetModule eq("ParametricEQ", {{"LowCutIn", 1},
                                  {"LowCutFreq", 0.15f},
                                  {"LowGain", 0.9f},
                                  {"LowMidGain", 0.1f},
                                  {"HighMidGain", 1},
                                  {"HighGain", 0.3f},
                                  {"HighCutIn", 1},
                                  {"HighCutType", 0}});
    const std::vector<float> curve = curveOf(eq, 27);
    ASSERT_EQ(curve.size(), 511u);
    for (int point = 40; point < 400; point += 30) EXPECT_NEAR(curve[point], eq.gainDb(hzAt(point)), 0.3) << point;

    SetModule bell("ParametricEQ", {{"HighMidGain", 1}}), cut("ParametricEQ", {{"LowCutIn", 1}, {"LowCutType", 1}});
    EXPECT_NEAR(peakOf(curveOf(bell, 27)), 18, 0.02);
    EXPECT_NEAR(curveOf(cut, 27)[0], -3.01, 0.02);
}

TEST(ParametricEQ, TheSecondCurveIgnoresModulation) {
    RunningModule eq(R"(<N4Part Type="ParametricEQ" id="eq"><HighMidGain>0.75</HighMidGain></N4Part>
                        <N4Assign Source="186" Dest="eq/HighMidGain"/>)");
    eq.patch->driveAssignments(186, true);
    eq.patch->applyAssignments(186, 1);
    EXPECT_NEAR(peakOf(curveOf(eq, 27)), 18, 0.02);
    EXPECT_NEAR(peakOf(curveOf(eq, 28)), 9, 0.02);
}

TEST(ParametricEQ, ReadingAMeterHalvesIt) {
    SetModule eq("ParametricEQ");
    EXPECT_EQ(ask<float>(*eq, fourCharCode("omtl")), 0.0f);
    StereoSignal signal = silence(100);
    signal[0][50] = 5;
    signal[1][50] = -0.5f;
    eq.process(signal);
    for (const auto& [key, shown] :
         {std::pair(fourCharCode("omtl"), 1.0), {fourCharCode("omtl"), 0.94}, {fourCharCode("omtr"), 0.8}})
        EXPECT_NEAR(*ask<float>(*eq, key), shown, 0.001);
}

TEST(SurroundParametricEQ, FiltersFiveChannelsAndHidesNoOthers) {
    RunningModule eq("SurroundParametricEQ", 48000, 512, 6);
    eq.set("HighMidGain", 1);
    SurroundSignal signal;
    for (int channel = 0; channel < 6; ++channel) signal[channel] = sine(4800, 2000, 0.01f * (channel + 1))[0];
    signal = eq.processAll(signal);
    for (int channel = 0; channel < 6; ++channel)
        EXPECT_NEAR(peakOf(std::span(signal[channel]).last(480)) / (channel + 1), channel < 5 ? 0.0794 : 0.01, 0.001);
    eq.render(512);
    EXPECT_TRUE(eq.flags & ProcessFlags::LowFrequency);

    SetModule stereo("SurroundParametricEQ");
    stereo.process(noise(512));
    stereo.render(512);
    EXPECT_EQ(Zov::N4::channelWidth(stereo.flags), 5);
}

TEST(Equalisers, TakeOnlyCurveLengthsThatFit) {
    for (const auto& [type, lengthKey, shortest] :
         {std::tuple("ParametricEQ", 26, 1), {"SurroundParametricEQ", 26, 1}, {"ThreeBandEQ", 9, 2}}) {
        SetModule eq(type);
        for (const int refused : {-5, shortest - 1, 513}) EXPECT_FALSE(tell(*eq, lengthKey, refused)) << type;
        EXPECT_EQ(ask<int>(*eq, lengthKey), 512);
        for (const int length : {shortest, 5, 100}) {
            EXPECT_TRUE(tell(*eq, lengthKey, length));
            EXPECT_EQ(std::ssize(curveOf(eq, lengthKey + 1)), length - 1) << type;
        }
    }
}

TEST(ThreeBandEQ, ItsCurveIsNearWhatItDoes) {
    SetModule eq("ThreeBandEQ", {{"LowGain", 1}, {"MidGain", 0.2f}, {"HighGain", 0}});
    const std::vector<float> curve = curveOf(eq, 10);
    for (int point = 30; point < 500; point += 40) EXPECT_NEAR(curve[point], eq.gainDb(hzAt(point)), 4) << point;
    EXPECT_NEAR(curve.front(), 15, 0.5);
    EXPECT_NEAR(curve.back(), -15, 0.5);
    EXPECT_EQ((ask<std::array<int, 6>>(*eq, 11)), (std::array{0, 289, 51, 494, 341, 511}));
}

TEST(GraphicEQ, EachBandWorksNearItsFrequencyAtEveryRate) {
    for (const float rate : {44100.0f, 96000.0f, 192000.0f})
        for (const auto& [key, hz] : {std::pair("Band63", 50), {"Band1k", 800}, {"Band8k", 7000}})
            EXPECT_NEAR(SetModule("GraphicEQ", {{key, 1}}, rate).gainDb(hz), 12, 3) << key << " at " << rate;
}

TEST(KillEQ, TheOffsetCarriesTheCrossoversBeyondTheirRanges) {
    EXPECT_NEAR(SetModule("KillEQ", {{"Low", 1}, {"FreqOffset", 0.75f}}).gainDb(3200), -3, 0.1);
}

TEST(Tone, EachInstanceShowsItsOwnRanges) {
    const struct {
        const char *type, *switchKey, *key, *before, *after;
    } cases[] = {
        {"ParametricEQ", "LowType", "LowQ", "1.00", "2.51"},   {"ParametricEQ", "HighType", "HighQ", "1.00", "2.51"},
        {"VintageFilter", "LfoSync", "LfoRate", "1.00", "2T"}, {"Decimator", "LfoSync", "LfoRate", "1.00", "2T"},
        {"FuzzWah", "ModMode", "ModRate", "4T", "75"},
    };
    for (const auto& c : cases) {
        SetModule plain(c.type), switched(c.type, {{c.switchKey, 1}});
        const int index = plain.indexOf(c.key);
        const ParameterRecord *before = plain->getParameterInfo(index), *after = switched->getParameterInfo(index);
        EXPECT_EQ(before->type->getValueText(plain->getParameter(index)), c.before) << c.type;
        EXPECT_EQ(after->type->getValueText(plain->getParameter(index)), c.after) << c.type;
    }
}

}  // namespace
