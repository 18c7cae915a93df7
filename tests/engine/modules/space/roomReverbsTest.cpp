#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "engine/core/SurroundChannel.h"
#include "engine/modules/space/reverb/EarlyReflections.h"
#include "engine/modules/space/reverb/ReverbTank.h"
#include "tests/engine/modules/space/listening.h"

namespace Zov::N4 {
namespace {

// One branch by itself, with lines of its full length, at full density and with the crossovers that a tank starts with.
class PlainBranch {
public:
    explicit PlainBranch(std::array<int, 6> delays) : delays_(delays) {
        lines_.fill(std::vector<float>(delays[5] + 1));
    }

    void process(float fedBack, float input) {  // decays of 0.9, 0.8 for the lows and 0.3 for the highs
        high_ = highPass_.highPassGain * (fedBack - last_) + highPass_.feedback * high_;
        low_ = lowPass_.lowPassGain * (fedBack + last_) + lowPass_.feedback * low_;
        last_ = fedBack;
        float x = 0.7f * (1 - 0.9f) * (2 * 0.8f - 1) * low_ + 0.7f * 0.9f * fedBack +
                  0.7f * 0.9f * (2 * 0.3f - 1) * high_ + input;
        x += 1e-18f;
        constexpr float coefficients[] = {0.7f, 0.6f, 0.5f, 0.4f, 0.3f, 0.2f};
        const int length = delays_[5] + 1;
        for (int j = 0; j < 6; ++j) {
            const float y = lines_[j][(position_ + delays_[j]) % length] - coefficients[j] * x;
            lines_[j][position_] = coefficients[j] * y + x;
            x = y;
            if (j == 2) tap = x;
        }
        output = x;
        position_ = (position_ + length - 1) % length;
    }
    float tap = 0, output = 0;

private:
    std::array<int, 6> delays_;
    std::array<std::vector<float>, 6> lines_;
    BilinearOnePole lowPass_ = bilinearOnePole(0.01f), highPass_ = bilinearOnePole(0.9f);
    int position_ = 0;
    float last_ = 0, low_ = 0, high_ = 0;
};

template <int channelCount>
void expectEqualToPlain(std::vector<PlainBranch> branches) {
    ReverbTank<channelCount> tank;
    tank.prepare(44100);
    tank.set({.main = 0.9f, .low = 0.8f, .high = 0.3f, .ambience = 0.25f});
    tank.applySettings();
    constexpr int frames = 22050;
    std::vector<float> signal = noise(channelCount * frames)[0], expected = signal;  // channel after channel
    for (int i = 0; i < frames; i += 441) {
        float* channels[channelCount];
        for (int channel = 0; channel < channelCount; ++channel) channels[channel] = &signal[channel * frames + i];
        tank.process(channels, 441);
    }

    const float tapWeight = blendGain(0.25f), chainWeight = blendGain(0.75f);
    for (int i = 0; i < frames; ++i) {
        float o[5] = {};
        for (std::size_t k = 0; k < branches.size(); ++k) o[k] = branches[k].output;
        const float fedBack[] = {o[0] - o[1], o[2] - o[3], -o[2] - o[3], o[0] + o[1], -o[0] - o[1]};
        for (std::size_t k = 0; k < branches.size(); ++k)
            branches[k].process(fedBack[k], expected[k % channelCount * frames + i]);
        for (int k = 0; k < channelCount; ++k)
            expected[k * frames + i] = channelCount == 5 ? chainWeight * o[k] + tapWeight * branches[k].tap
                                                         : chainWeight * (o[k] + o[k + 2]) +
                                                               tapWeight * (branches[k].tap + branches[k + 2].tap);
    }
    EXPECT_EQ(signal, expected);
}

TEST(ReverbTank, EqualsItsPlainBranches) {
    const PlainBranch third({606, 893, 1317, 1942, 2866, 4230}), fourth({679, 1005, 1482, 2188, 3226, 4759});
    expectEqualToPlain<2>({PlainBranch({448, 661, 983, 1440, 2122, 3131}),
                           PlainBranch({468, 700, 1032, 1523, 2249, 3314}), third, fourth});
    expectEqualToPlain<5>({PlainBranch({441, 661, 975, 1440, 2122, 3131}),
                           PlainBranch({463, 700, 1032, 1523, 2249, 3314}), third, fourth,
                           PlainBranch({690, 1014, 1495, 2205, 3254, 4803})});
}

TEST(EarlyReflections, StandWhereTheRoomHasThem) {
    EarlyReflections reflections(stereoRooms());
    reflections.prepare(48000);
    reflections.set({.room = 1});  // Booth
    reflections.applySettings();
    StereoSignal feed = impulse(2000), room = impulse(2000);
    float *const feeds[] = {feed[0].data(), feed[1].data()}, *const rooms[] = {room[0].data(), room[1].data()};
    reflections.process(feeds, rooms, 2000);
    EXPECT_EQ(echoFrames(room[0]), (std::vector<int>{560, 581, 681, 797, 949, 1102, 1178, 1632}));
    EXPECT_FLOAT_EQ(room[1][496], 0.4694f);
    EXPECT_EQ(feed[0][0], 1);
}

TEST(SurroundRooms, FillTheirSpanInFrontAndMirrorItAtTheSides) {
    const Room& opera = surroundRooms()[12];
    EXPECT_FLOAT_EQ(opera[0].seconds.front(), 0.020083f);
    EXPECT_FLOAT_EQ(opera[0].seconds.back(), 0.109771f);
    EXPECT_NEAR(opera[2].seconds[1], (opera[0].seconds[1] + opera[1].seconds[1]) / 2, 1e-6f);
    EXPECT_NEAR(opera[4].seconds[1], 0.020083f + 0.109771f - opera[1].seconds[6], 1e-6f);
    EXPECT_FLOAT_EQ(opera[4].gains[1], 1.55f * 0.2861f);
}

// Each work channel hears half of its own input and half of all five.
TEST(SurroundReverb, KeepsEachChannelsReflectionsOnItsBus) {
    RunningModule reverb("SurroundReverb", 48000, 512, 6);
    setAndRest(reverb, {{"Mix", 1}, {"ERGain", 0}, {"ERType", 0.2f}, {"HighCut", 1}});
    SurroundSignal in;
    in[SurroundChannel::Centre] = impulse(2400)[0];
    in[SurroundChannel::LowFrequency] = noise(2400)[0];
    const SurroundSignal out = reverb.processAll(in);
    const float cut = bilinearOnePole(20000.f / 24000).lowPassGain;
    const struct {
        int channel, frame;
        float gain;
    } firsts[] = {
        {SurroundChannel::Left, 540, 0.5f * 0.8055f * 0.080723f * 5.76f},
        {SurroundChannel::Right, 525, 0.5f * 0.8055f * 0.092469f * 5.76f},
        {SurroundChannel::SideLeft, 514, 0.5f * 0.8055f * 0.120504f * 6.84f},
        {SurroundChannel::SideRight, 528, 0.5f * 0.8055f * 0.111944f * 6.84f},
        {SurroundChannel::Centre, 579, 0.06792f * 4},
    };
    for (const auto& [channel, frame, gain] : firsts) {
        EXPECT_EQ(echoFrames(out[channel]).at(0), frame) << channel;
        EXPECT_NEAR(out[channel][frame], gain * 1.122f * cut, 0.002f) << channel;
    }
    EXPECT_EQ(out[SurroundChannel::LowFrequency], in[SurroundChannel::LowFrequency]);
}

TEST(SurroundReverb, WidensAStereoStreamAndEndsAnEndlessTailWhenDisabled) {
    RunningModule reverb("SurroundReverb");
    setAndRest(reverb, {{"RTimeMain", 1}});
    reverb.process(noise(4800));
    EXPECT_EQ(channelWidth(reverb.flags), 5);
    EXPECT_LT(decayPerSecond(reverb), 1);
    reverb->patchDisabled();
    reverb.set("RTimeLow", 0.5f);  // lifts only its own cap
    EXPECT_GT(decayPerSecond(reverb), 6);
    reverb.set("RTimeMain", 1);
    EXPECT_LT(decayPerSecond(reverb), 1);
}

TEST(StereoReverb, BringsUpNoOldSoundAfterARest) {
    const struct {
        Settings before, after;
    } cases[] = {{{{"RoomSize", 0}}, {{"PreDelay", 1}, {"ReverbDelay", 1}}}, {{{"Mix", 0}}, {{"Mix", 1}}}};
    for (const auto& [before, after] : cases) {
        RunningModule reverb("StereoReverb");
        setAndRest(reverb, before);
        reverb.process(noise(48000));
        reverb.ringOut(96000);
        ASSERT_TRUE(reverb.isSilent());
        setAll(reverb, after);
        EXPECT_LT(peakOf(reverb.process(silence(48000))), 1e-4f) << after[0].key;
    }
}

TEST(StereoReverb, DelaysMixesAndDecaysAsSet) {
    RunningModule reverb("StereoReverb", 44100);
    reverb.set("Mix", 1);
    reverb.set("PreDelay", 1);
    reverb->prepare(nullptr);
    const StereoSignal out = reverb.process(impulse(88200));
    int start = 0;
    while (std::abs(out[0][start]) < 1e-4f) ++start;
    EXPECT_EQ(start, 10980);  // a quarter of a second; the all-passes answer at once
    const std::span<const float> tail(out[0]);
    const double early = levelDb(tail.subspan(20000, 8820)), late = levelDb(tail.subspan(60000, 8820));
    EXPECT_LT(late, early - 10);

    reverb.set("ERGain", 0);  // reflections only, of which there are none
    reverb->prepare(nullptr);
    EXPECT_LT(levelDb(reverb.process(noise(44100))[0]), -100);

    reverb.set("Mix", 0);
    reverb->prepare(nullptr);
    const StereoSignal in = noise(512);
    EXPECT_LT(std::abs(reverb.process(in)[0][100] - in[0][100]), 1e-6f);
}

// A change of the room fades out, switches and fades in, without a click.
TEST(StereoReverb, SwitchesRoomsInSilence) {
    RunningModule reverb("StereoReverb", 44100, 64);
    reverb.set("Mix", 1);
    reverb.process(noise(44100, 0.1f), 64);
    reverb.set("RoomSize", 0.3f);
    const StereoSignal out = reverb.process(noise(6400, 0.1f), 64);
    std::vector<double> levels;
    for (int i = 0; i < 6400; i += 64) levels.push_back(levelDb(std::span(out[0]).subspan(i, 64)));
    const auto quietest = std::min_element(levels.begin(), levels.end());
    const auto loudAgain =
        std::find_if(quietest, levels.end(), [&](double level) { return level > levels.back() - 6; });
    EXPECT_LT(*quietest, levels.front() - 30);
    EXPECT_GE(quietest - levels.begin(), 10);
    EXPECT_GE(loudAgain - quietest, 4);
}

}  // namespace
}  // namespace Zov::N4
