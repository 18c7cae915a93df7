#include "engine/modules/space/reverb/rooms.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4 {
namespace {

constexpr int count = Reflections::count;

struct Pattern {
    float frames[count];  // at 48 kHz
    float gains[count];
};

constexpr Pattern stereoPatterns[][2] = {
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

// The one surround room that has echoes of its own in every channel.
Room ownSurroundRoom() {
    // clang-format off
    Room room = {
        {{0.01125, 0.018188, 0.019604, 0.020688, 0.027708, 0.031688, 0.033542, 0.039417},
         {0.080723, 0.068233, 0.102802, 0.053579, 0.062301, -0.047698, 0.029819, -0.027321}},
        {{0.010958, 0.013729, 0.019542, 0.024104, 0.028583, 0.029583, 0.036563, 0.042},
         {0.092469, 0.049203, 0.085605, 0.051463, 0.047315, 0.050408, 0.044822, 0.039764}},
        {{0.012063, 0.014354, 0.019479, 0.019979, 0.024063, 0.024917, 0.029625, 0.040729},
         {0.06792, 0.043853, 0.054701, -0.067452, 0.038547, -0.036266, -0.033151, -0.043651}},
        {{0.010729, 0.017354, 0.018667, 0.020813, 0.022708, 0.023688, 0.027833, 0.038083},
         {0.120504, 0.169629, 0.049431, 0.049374, -0.082603, 0.045185, 0.049945, -0.029073}},
        {{0.011, 0.018348, 0.021833, 0.02375, 0.027438, 0.029354, 0.035583, 0.040667},
         {0.111944, 0.093972, 0.07055, -0.051582, 0.079616, 0.09594, 0.036517, -0.027289}},
    };
    // clang-format on
    constexpr float level = 1.122f, factors[] = {5.76f, 5.76f, 4, 6.84f, 6.84f};
    for (std::size_t channel = 0; channel < room.size(); ++channel)
        for (float& gain : room[channel].gains) gain *= factors[channel] * level;
    return room;
}

// A stereo room stretched so that its echoes lie from `first` to `last` milliseconds. The centre hears between the
// two fronts, and the sides hear them mirrored in time; their levels are those of the room above.
Room widened(int stereoRoom, double first, double last) {
    const auto& fronts = stereoPatterns[stereoRoom];
    const double earliest = std::min(std::ranges::min(fronts[0].frames), std::ranges::min(fronts[1].frames));
    const double latest = std::max(std::ranges::max(fronts[0].frames), std::ranges::max(fronts[1].frames));
    const auto time = [&](int side, int i) {
        return first + (fronts[side].frames[i] - earliest) * (last - first) / (latest - earliest);
    };
    Room room(5);
    for (int i = 0; i < count; ++i) {
        const auto place = [&](int channel, double milliseconds, float gain) {
            room[channel].seconds[i] = static_cast<float>(std::round(milliseconds * 1000) / 1e6);
            room[channel].gains[i] = gain;
        };
        for (const int side : {0, 1}) {
            place(side, time(side, i), fronts[side].gains[i]);
            place(3 + side, first + last - time(side, count - 1 - i), 1.55f * fronts[side].gains[i]);
        }
        place(2, (time(0, i) + time(1, i)) / 2, 0.55f * fronts[0].gains[i]);
    }
    return room;
}

std::vector<Room> makeStereoRooms() {
    std::vector<Room> rooms;
    for (const auto& sides : stereoPatterns) {
        Room& room = rooms.emplace_back(2);
        for (const int side : {0, 1}) {
            for (int i = 0; i < count; ++i) room[side].seconds[i] = static_cast<float>(sides[side].frames[i] / 48000.0);
            std::ranges::copy(sides[side].gains, room[side].gains.begin());
        }
    }
    return rooms;
}

}  // namespace

std::span<const Room> stereoRooms() {
    static const std::vector<Room> rooms = makeStereoRooms();
    return rooms;
}

std::span<const Room> surroundRooms() {
    static const Room rooms[] = {
        widened(0, 7.833, 34.708),     // Booth
        widened(1, 17.771, 49.021),    // Club
        ownSurroundRoom(),             // Room
        widened(3, 22.063, 45),        // Small Chamber
        widened(4, 19.021, 46.917),    // Medium Chamber
        widened(5, 19.333, 53.396),    // Large Chamber
        widened(6, 13.417, 57.896),    // Small Studio
        widened(7, 24.229, 57.688),    // Large Studio
        widened(8, 23.021, 45.125),    // Scoring Stage
        widened(9, 19.708, 51.875),    // Philharmonic
        widened(10, 28.396, 56.938),   // Concert Hall
        widened(11, 26.021, 59.125),   // Large Church, from Church
        widened(12, 20.083, 109.771),  // Opera, from Opera House
        widened(8, 23.625, 50.708),    // Stage, from Scoring Stage
        widened(11, 18.375, 51.125),   // Small Church, from Church
    };
    return rooms;
}

}  // namespace Zov::N4
