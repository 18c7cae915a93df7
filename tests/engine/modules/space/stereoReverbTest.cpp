#include <gtest/gtest.h>

#include <cmath>

#include "engine/modules/space/reverb/StereoEarlyReflections.h"
#include "engine/modules/space/reverb/StereoReverbNetwork.h"
#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

namespace Zov::N4 {
namespace {

// The four branches one after the other, with rings of their full length, at 44.1 kHz and full size and density.
class PlainNetwork {
public:
    void process(float& left, float& right, float low, float main, float high, float ambienceTap, float ambienceChain) {
        const float s[4] = {o_[0] - o_[1], o_[2] - o_[3], -o_[2] - o_[3], o_[0] + o_[1]};
        float taps[4], outputs[4];
        for (int k = 0; k < 4; ++k) {
            Branch& b = branches_[k];
            b.high = highPass_.highPassGain * (s[k] - b.last) + highPass_.feedback * b.high;
            b.low = lowPass_.lowPassGain * (s[k] + b.last) + lowPass_.feedback * b.low;
            b.last = s[k];
            float x = low * b.low + main * s[k] + high * b.high + (k % 2 ? right : left);
            x += 1e-18f;
            const int length = delays_[5][k] + 1;
            for (int j = 0; j < 6; ++j) {
                std::vector<float>& line = b.lines[j];
                line.resize(length);
                const float coefficient = coefficients_[j];
                const float r = line[(b.position + delays_[j][k]) % length], y = r - coefficient * x;
                line[b.position] = coefficient * y + x;
                x = y;
                if (j == 2) taps[k] = x;
            }
            outputs[k] = x;
            b.position = (b.position + length - 1) % length;
        }
        left = ambienceChain * (o_[0] + o_[2]) + ambienceTap * (taps[0] + taps[2]);
        right = ambienceTap * (taps[1] + taps[3]) + ambienceChain * (o_[1] + o_[3]);
        std::copy_n(outputs, 4, o_);
    }

private:
    struct Branch {
        std::vector<float> lines[6];
        int position = 0;
        float last = 0, low = 0, high = 0;
    };
    const int delays_[6][4] = {{448, 468, 606, 679},     {661, 700, 893, 1005},    {983, 1032, 1317, 1482},
                               {1440, 1523, 1942, 2188}, {2122, 2249, 2866, 3226}, {3131, 3314, 4230, 4759}};
    const float coefficients_[6] = {0.7f, 0.6f, 0.5f, 0.4f, 0.3f, 0.2f};
    const BilinearOnePole lowPass_ = bilinearOnePole(0.01f), highPass_ = bilinearOnePole(0.9f);
    Branch branches_[4];
    float o_[4] = {};
};

TEST(StereoReverbNetwork, EqualsFourPlainBranches) {
    StereoReverbNetwork network;
    network.prepare(44100);
    network.applySettings();
    network.setDecay(0.9f, 0.8f, 0.3f);
    network.setAmbience(0.25f);
    StereoSignal signal = noise(44100), expected = signal;
    for (int i = 0; i < 44100; i += 441) network.process(&signal[0][i], &signal[1][i], 441);
    PlainNetwork plain;
    for (int i = 0; i < 44100; ++i)
        plain.process(expected[0][i], expected[1][i], 0.7f * (1 - 0.9f) * (2 * 0.8f - 1), 0.7f * 0.9f,
                      0.7f * 0.9f * (2 * 0.3f - 1), blendGain(0.25f), blendGain(0.75f));
    EXPECT_EQ(signal, expected);
}

TEST(StereoEarlyReflections, StandWhereTheRoomHasThem) {
    StereoEarlyReflections reflections;
    reflections.prepare(48000);
    reflections.setPattern(1);  // Booth
    reflections.applySettings();
    StereoSignal feed = impulse(2000), room = impulse(2000);
    reflections.process({feed[0].data(), feed[1].data()}, {room[0].data(), room[1].data()}, 2000);
    std::vector<int> places;
    for (int i = 0; i < 2000; ++i)
        if (room[0][i] != 0) places.push_back(i);
    EXPECT_EQ(places, (std::vector<int>{560, 581, 681, 797, 949, 1102, 1178, 1632}));
    EXPECT_FLOAT_EQ(room[1][496], 0.4694f);
    EXPECT_EQ(feed[0][0], 1);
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
