#include "engine/modules/space/reverb/StereoEarlyReflections.h"

#include <algorithm>
#include <bit>

namespace Zov::N4 {
namespace {

constexpr int tapCount = StereoEarlyReflections::tapCount;

// Echoes in one channel; a gain of 0 marks no echo.
struct Pattern {
    float times[tapCount];  // frames at 48 kHz
    float gains[tapCount];
};

// Left and right channel of each room.
constexpr Pattern patterns[][2] = {
    // Booth
    {{{560, 581, 681, 797, 949, 1102, 1178, 1632}, {0.8325, 0.6941, -0.243, 0.3014, 0.255, 0.2842, -0.35, 0.1955}},
     {{496, 509, 614, 650, 666, 989, 1111, 1542}, {0.4694, 0.5036, 0.4042, 0.2972, 0.317, 0.3733, 0.1805, 0.1948}}},
    // Club
    {{{737, 816, 853, 918, 1107, 1136, 1363, 1742}, {0.2844, 0.2323, 0.6074, 0.3225, 0.4441, -0.3086, 0.3199, 0.4726}},
     {{741, 818, 869, 900, 914, 1104, 1380, 1536}, {0.4121, 0.2591, 0.5064, -0.4966, 0.4731, 0.517, 0.5105, 0.3266}}},
    // Room
    {{{565, 622, 671, 1006, 1033, 1213, 1467, 2003},
      {0.7296, -0.3537, 0.4199, 0.3389, 0.3339, -0.2742, 0.3393, -0.2698}},
     {{588, 655, 707, 948, 995, 1328, 1672, 1930}, {0.7122, 0.2329, 0.1742, 0.5237, -0.5059, 0.327, 0.2007, 0.2562}}},
    // Small Chamber
    {{{1059, 1457, 1460, 1575, 1899, 2095, 2099, 2142},
      {-0.2516, -0.7214, -0.3312, -0.2467, 0.2742, 0.3149, 0.2422, 0.2237}},
     {{1254, 1382, 1410, 1485, 1540, 1899, 2052, 2055},
      {0.4099, 0.5292, -0.4417, 0.2787, 0.2852, 0.3309, 0.417, 0.4312}}},
    // Medium Chamber
    {{{967, 978, 1104, 1191, 1206, 1415, 1911, 2021},
      {0.5244, -0.4766, 0.5523, -0.6673, -0.37, 0.3021, 0.3035, -0.3453}},
     {{929, 935, 1161, 1248, 1261, 1459, 1702, 2052},
      {-0.681, 0.4458, -0.273, -0.2539, -0.339, 0.3393, -0.2774, -0.2194}}},
    // Large Chamber
    {{{1022, 1040, 1282, 1642, 1853, 1956, 1991, 2066},
      {-0.5347, -1.0025, 0.2842, -0.4327, 0.6444, 0.4238, 0.6826, 0.3553}},
     {{926, 942, 1194, 1204, 1520, 1531, 1548, 2102},
      {-0.5737, 0.4042, -0.3624, 0.3429, -0.3582, 0.3928, -0.3599, 0.6028}}},
    // Small Studio
    {{{585, 848, 903, 927, 1226, 1293, 1350, 1758},
      {0.3611, 0.6954, -0.4979, -0.4816, 0.4739, -0.4494, -0.4287, 0.3645}},
     {{658, 741, 753, 850, 872, 1462, 2033, 2571},
      {0.5737, 0.5737, -0.5031, -0.5574, -0.3992, 0.4382, 0.4594, 0.4499}}},
    // Large Studio
    {{{1180, 1573, 1575, 1580, 1648, 1665, 1674, 1694},
      {0.1333, 1.253, -0.2691, 0.1243, 0.146, 0.0999, -0.1692, 0.1936}},
     {{1179, 1183, 1667, 1672, 1688, 1805, 1943, 1962},
      {0.3656, -0.2239, 0.2246, -0.1616, 0.1556, 0.1403, 1.3739, 0.1625}}},
    // Scoring Stage
    {{{1137, 1232, 1298, 1320, 1655, 1811, 1923, 2033},
      {0.4336, 0.4089, 0.6984, 0.4927, -0.591, -0.4351, -0.3738, -0.4024}},
     {{1105, 1170, 1364, 1579, 1701, 1882, 1968, 2109},
      {0.5308, 0.4826, -0.4993, -0.3691, -0.5172, -0.2745, -0.3, -0.2935}}},
    // Philharmonic
    {{{830, 1019, 1456, 1547, 1559, 1791, 2072, 2240},
      {0.3236, 0.3991, 0.3467, 0.6442, 0.4694, 0.4198, 0.2585, 0.2336}},
     {{909, 1146, 1604, 1753, 1801, 2007, 2036, 2262},
      {-0.5224, -0.8911, -0.4742, 0.2363, 0.2783, -0.3126, 0.2985, -0.2911}}},
    // Concert Hall
    {{{1432, 1607, 1623, 1794, 1973, 2280, 2395, 2722},
      {0.6839, 0.3767, 0.6434, 0.3904, 0.2133, -0.1406, 0.14, 0.2609}},
     {{1363, 1490, 1566, 1589, 1732, 1856, 2395, 2721},
      {0.245, 0.6509, 0.7962, -0.4926, 0.321, 0.3184, 0.1963, 0.2145}}},
    // Church
    {{{1298, 1465, 1952, 2065, 2226, 2443, 2539, 2749},
      {0.1044, 0.6697, 0.5549, 0.279, -0.1326, 0.4573, 0.2855, 0.1569}},
     {{1406, 1565, 1410, 2049, 2120, 2443, 2536, 2751},
      {0.101, 0.193, 0.6218, 0.2227, -0.1364, 0.5002, 0.2097, -0.2276}}},
    // Opera House
    {{{964.8, 1494, 2110, 2204, 2959, 3942, 4396, 5264},
      {0.3379, 0.2553, 0.3707, 0.2564, -0.203, 0.5146, 0.2751, -0.2636}},
     {{965, 1583, 2067, 2147, 2882, 2960, 3945, 5260},
      {-0.3199, 0.2861, 0.2931, -0.4545, 0.2529, -0.2573, 0.6074, -0.4173}}},
    // Vintage 1
    {{{1632, 2304, 3936, 4512, 4992}, {0.4238, 0.2825, 0.2825, 0.2825, 0.2825}},
     {{1632, 3168, 3936, 4320, 4704}, {0.4238, 0.226, 0.2825, 0.2825, 0.2825}}},
    // Vintage 2
    {{{4800, 6240, 7776, 8352, 8832}, {0.2825, 0.226, 0.226, 0.226, 0.226}},
     {{4800, 7104, 7776, 8160, 8544}, {0.2825, 0.1413, 0.226, 0.226, 0.226}}},
};

}  // namespace

void StereoEarlyReflections::prepare(float sampleRate) {
    sampleRate_ = std::max(sampleRate, 32000.0f);
    for (Line& line : lines_) line.buffer.resize(std::bit_ceil(2 + static_cast<unsigned>(0.5f * sampleRate_)));
    position_ = 0;
    fade_.prepare(sampleRate_);
}

void StereoEarlyReflections::clear() {
    for (Line& line : lines_) line.buffer.clear();
}

void StereoEarlyReflections::applySettings() {
    fade_.markTaken();
    const int last = 1 + static_cast<int>(0.5f * sampleRate_);
    const auto delay = [this](float share) { return static_cast<int>(sampleRate_ * 0.249f * share); };
    const int preDelay = delay(preDelay_), pattern = pattern_;
    const float length = 0.99f * length_ + 0.01f;
    hasReflections_ = pattern >= 1 && pattern <= static_cast<int>(std::size(patterns));
    for (int channel = 0; channel < 2; ++channel) {
        Line& line = lines_[channel];
        line.tail = std::min(preDelay + delay(reverbDelay_), last);
        for (int i = 0; i < tapCount && hasReflections_; ++i) {
            const Pattern& taps = patterns[pattern - 1][channel];
            const auto seconds = static_cast<float>(taps.times[i] / 48000.0);
            line.taps[i] = std::min(preDelay + static_cast<int>(sampleRate_ * seconds * length), last);
            line.gains[i] = taps.gains[i];
        }
    }
}

int StereoEarlyReflections::longestPath() const {
    int longest = 0;
    for (const Line& line : lines_)
        longest = std::max({longest, line.tail, hasReflections_ ? std::ranges::max(line.taps) : 0});
    return longest;
}

void StereoEarlyReflections::process(std::array<float*, 2> channels, std::array<float*, 2> reflections, int frames) {
    const int mask = lines_[0].buffer.length() - 1;
    const bool fading = fade_.isFading();
    for (int i = 0; i < frames; ++i) {
        const float gain = fading ? fade_.nextGain() : 1;
        for (int channel = 0; channel < 2; ++channel) {
            Line& line = lines_[channel];
            float* const cells = line.buffer.data();
            cells[position_] = channels[channel][i];
            channels[channel][i] = cells[(position_ + line.tail) & mask] * gain;
            if (!hasReflections_) continue;
            float sum = 0;
            for (int tap = 0; tap < tapCount; ++tap)
                sum += line.gains[tap] * cells[(position_ + line.taps[tap]) & mask];
            reflections[channel][i] = sum * gain;
        }
        position_ = (position_ - 1) & mask;
    }
    if (fade_.endBlock()) applySettings();
}

}  // namespace Zov::N4
