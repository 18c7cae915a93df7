// Basic shapers: the first shape of the spectrum.
#include <cstring>

#include "synth/shapers/groups.h"
#include "synth/shapers/spectrumTools.h"

namespace Zov::Spectral {
namespace {

const kxParameterTypeString offOn{"Off|On"};
const kxParameterTypeString semitones{
    "-12|-11|-10|-9|-8|-7|-6|-5|-4|-3|-2|-1|0|+1|+2|+3|+4|+5|+6|+7|+8|+9|+10|+11|+12"};

void gain(const ShaperMoment& t, Spectrum& s) {
    // Velocity is in the levels as its square: this takes it out of them, or puts it in once more.
    const float touch = powerOf(std::max(t.velocity, 0.008f), 2 * (2 * t.adjust[0] - 1));
    const float factor = 4 * t.main * t.main * touch;
    for (int i = 0; i < s.count; ++i) s.level[i] *= factor;
}

void oddEven(const ShaperMoment& t, Spectrum& s) {
    const float odd = clamp01(2 - 2 * t.main), even = clamp01(2 * t.main);
    const float first = s.level[0];
    for (int i = 0; i < s.count; i += 2) {
        s.level[i] *= odd * odd;
        s.level[i + 1] *= even * even;
    }
    if (t.adjust[0] >= 0.5f) s.level[0] = first;
}

// What each harmonic gets of the fast wave's partials on both sides of it.
struct SyncWeights {
    float below[Spectrum::size], above[Spectrum::size];
    Premises premises;
};

// The spectrum of a wave that is faster than the note and starts anew with each of its periods: every partial of the
// fast wave spreads over its neighbours, unless it falls on a harmonic of the note.
void sync(const ShaperMoment& t, Spectrum& s) {
    const float ratio = exp2Of(3 * t.main), perRatio = 1 / ratio, edge = 2 - 1.5f * t.adjust[0];
    const auto numberBelow = [perRatio](int i) {
        return static_cast<int>(static_cast<float>(i + 1) * perRatio + 1e-4f);
    };
    const auto spread = [edge](float distance) {
        const float d = std::abs(distance) + 1e-4f;
        return powerOf(std::abs(sineOf(d / 2)) / (3.14159265f * d) + 1e-9f, edge);
    };
    SyncWeights& weights = memoryOf<SyncWeights>(t);
    if (weights.premises.changeTo(s, {ratio, edge}))
        for (int i = 0; i < s.count; ++i) {
            const float distance = harmonic.number[i] - static_cast<float>(numberBelow(i)) * ratio;
            weights.below[i] = spread(distance);
            weights.above[i] = spread(distance - ratio);
        }

    float fast[Spectrum::size + 2];  // levels by the partial's number, with silence at both ends
    fast[0] = fast[s.count + 1] = 0;
    std::copy_n(s.level.begin(), s.count, fast + 1);
    // Both neighbours are fetched as one, and apart from the sums, which can then be done in vectors.
    int numbers[Spectrum::size];
    float sides[Spectrum::size][2];
    for (int i = 0; i < s.count; ++i) numbers[i] = numberBelow(i);
#pragma GCC unroll 8
    for (int i = 0; i < s.count; ++i) std::memcpy(sides[i], fast + numbers[i], sizeof sides[i]);
    for (int i = 0; i < s.count; ++i) s.level[i] = sides[i][0] * weights.below[i] + sides[i][1] * weights.above[i];
}

constexpr float softestTone = 0.0316f;  // -30 dB

// The second tone takes the oscillators that the first leaves free, and a quarter of the bank at least. Where it starts
// is settled with the note, so that a bend doesn't move it.
void secondTone(const ShaperMoment& t, Spectrum& s) {
    if (t.main <= 0) return;
    float& start = t.memory[0];
    if (start == 0) start = static_cast<float>(s.count < s.partials ? s.count + 16 : s.count);
    const int first = std::min(static_cast<int>(start), Spectrum::size * 3 / 4);
    const int room = std::min(Spectrum::size - first, first), heard = s.count;
    for (int i = heard; i < first; ++i) {
        s.level[i] = 0;
        s.left[i] = s.right[i] = 1;
        s.ratio[i] = harmonic.number[i];
    }
    const float fine = 2 * t.adjust[0] - 1;
    const float interval = std::round(24 * t.adjust[1]) - 12 + 0.5f * fine * std::abs(fine);
    const float ratio = exp2Of(interval / 12), level = softestTone + (1 - softestTone) * t.main;
    for (int i = 0; i < room; ++i) {
        s.level[first + i] = s.level[i] * level;
        s.left[first + i] = s.left[i];
        s.right[first + i] = s.right[i];
        s.ratio[first + i] = s.ratio[i] * ratio;
    }
    s.count = std::max(heard, first + room);
    s.retuned = true;
}

void octaver(const ShaperMoment& t, Spectrum& s) {
    const float octaves = 3 * t.main, keep = t.adjust[0] * t.adjust[0];
    float fades[4];  // by how often the harmonic can be halved
    for (int i = 0; i < 4; ++i) {
        const float left = 1 - clamp01(octaves - static_cast<float>(i));
        fades[i] = keep + (1 - keep) * left * left;
    }
    // What remains is as loud as a note that starts higher.
    const float makeUp = 1 + (exp2Of(octaves) - 1) * (1 - keep);
    const float pattern[8] = {fades[0], fades[1], fades[0], fades[2], fades[0], fades[1], fades[0], fades[3]};
    for (int i = 0; i < s.count; i += 8)
        for (int k = 0; k < 8; ++k) s.level[i + k] *= pattern[k] * makeUp;
}

// Drawbars of eight registrations, 0..8, for the harmonics 1, 3, 2, 4, 6, 8, 10, 12 and 16.
constexpr int drawbars = 9;
constexpr int drawbarHarmonics[drawbars] = {1, 3, 2, 4, 6, 8, 10, 12, 16};
constexpr char registrations[8][drawbars + 1] = {"808000000", "838000000", "888000000", "888420000",
                                                 "868746420", "888888000", "808808008", "888888888"};

void organ1(const ShaperMoment& t, Spectrum& s) {
    const float position = 7 * t.main, rest = restOf(t.adjust[0], 6);
    const int from = std::min(static_cast<int>(position), 6);
    const float share = position - static_cast<float>(from);
    const auto levelOf = [](char bar) { return bar == '0' ? 0 : exp2Of(0.5f * static_cast<float>(bar - '8')); };
    float pipes[16] = {};
    for (int i = 0; i < drawbars; ++i)
        pipes[drawbarHarmonics[i] - 1] =
            levelOf(registrations[from][i]) * (1 - share) + levelOf(registrations[from + 1][i]) * share;
    for (int i = 0; i < 16; ++i) s.level[i] *= rest + (1 - rest) * pipes[i] * harmonic.number[i] * 0.6f;
    for (int i = 16; i < s.count; ++i) s.level[i] *= rest;
}

void organ2(const ShaperMoment& t, Spectrum& s) {
    const float feet[5] = {t.main, t.adjust[0], t.adjust[1], t.adjust[2], t.adjust[3]};
    float pipes[16] = {};
    for (int i = 0; i < 5; ++i) {
        const float level = feet[i] * std::sqrt(feet[i]);
        pipes[i] += level;
        pipes[2 * i + 1] += 0.15f * level;  // wheels are no perfect sines
    }
    for (int i = 0; i < 16; ++i) s.level[i] *= pipes[i] * harmonic.number[i] * 0.6f;
    for (int i = 16; i < s.count; ++i) s.level[i] = 0;
}

void discrete(const ShaperMoment& t, Spectrum& s) {
    const float spacing = 1 + 15 * t.main, offset = std::round(15 * t.adjust[0]), rest = t.adjust[1] * t.adjust[1];
    const float narrow = std::floor(spacing), share = spacing - narrow;
    const auto isKept = [offset](float n, float every) {
        const float place = (n - 1 - offset) / every;
        return place > -0.01f && place - std::floor(place) < 0.01f ? 1.0f : 0.0f;
    };
    for (int i = 0; i < s.count; ++i) {
        const float n = harmonic.number[i] + 0.001f;
        const float kept = isKept(n, narrow) * (1 - share) + isKept(n, narrow + 1) * share;
        s.level[i] *= rest + (1 - rest) * kept;
    }
}

void fiveSines(const ShaperMoment& t, Spectrum& s) {
    const float places[5] = {t.main, t.adjust[0], t.adjust[1], t.adjust[2], t.adjust[3]};
    float levels[34] = {};
    for (const float x : places) {
        const float n = heardPlace(t, s, 31 * x * std::sqrt(x), 31);
        const int whole = static_cast<int>(n);
        // One partial sounds; from one to the next there is a quick blend.
        const float next = clamp01((n - static_cast<float>(whole) - 0.5f) * 4 + 0.5f);
        levels[whole] += 1 - next;
        levels[whole + 1] += next;
    }
    for (int i = 0; i < std::min(s.count, 32); ++i) s.level[i] *= levels[i] * std::sqrt(harmonic.number[i]);
    for (int i = 32; i < s.count; ++i) s.level[i] = 0;
}

// A straight line from -30 dB to full level, and silence at its very start.
class ToneLevelType final : public kxParameterTypedB {
public:
    ToneLevelType() : kxParameterTypedB(-30.1f, 0) {}

private:
    double curve(double x) const override {
        return x > 0 ? 20 * std::log10(softestTone + (1 - softestTone) * x) : -200;
    }
    double inverse(double real) const override {
        return std::clamp((std::pow(10, real / 20) - softestTone) / (1 - softestTone), 0.0, 1.0);
    }
};

const kxParameterTypedB gainType{-100, 12.04f, "%+.1f"};
const ToneLevelType toneLevel;

const Shaper kinds[] = {
    {"Gain",
     Shaper::Basic,
     {{"Gain", &gainType, 0.5f, "Volume of everything that arrives; the middle changes nothing, full is 12 dB more"},
      {"Velocity", &bipolarControl, 0.5f, "Left: soft notes as loud as hard ones. Right: softer still"}},
     shape<gain>},
    {"Odd/Even",
     Shaper::Basic,
     {{"Balance", &percentControl, 0.5f, "Left only odd partials, hollow as a square wave; right only even ones"},
      {"Keep 1st", &offOn, 1, "Leaves the fundamental as it is"}},
     shape<oddEven>},
    {"Sync",
     Shaper::Basic,
     {{"Sync", &percentControl, 0.4f, "Raises the partials like an oscillator that another one restarts"},
      {"Edge", &percentControl, 0.6f, "How sharp the restart sounds"}},
     shape<sync>,
     floatsOf<SyncWeights>},
    {"Second Tone",
     Shaper::Basic,
     {{"Level", &toneLevel, 0.62f, "Volume of a second tone, from -30 dB"},
      {"Detune", &bipolarControl, 0.68f, "Tunes it up to a quarter tone down or up"},
      {"Interval", &semitones, 0.5f, "Its distance in semitones"}},
     shape<secondTone>,
     1},
    {"Octaver",
     Shaper::Basic,
     {{"Octave", &percentControl, 1.0f / 3, "Blends to one, two and three octaves higher"},
      {"Keep", &percentControl, 0.3f, "How much of the lower tone remains"}},
     shape<octaver>},
    {"Organ I",
     Shaper::Basic,
     {{"Stops", &percentControl, 0.4f, "Blends through eight drawbar settings, from mellow to full"},
      {"Mix", &percentControl, 1, "From the incoming sound to the organ"}},
     shape<organ1>},
    {"Organ II",
     Shaper::Basic,
     {{"8'", &percentControl, 1, "Level of the fundamental"},
      {"4'", &percentControl, 0.85f, "Level of the octave"},
      {"2 2/3'", &percentControl, 0.55f, "Level of the fifth above it"},
      {"2'", &percentControl, 0.45f, "Level of the second octave"},
      {"1 3/5'", &percentControl, 0, "Level of the third above it"}},
     shape<organ2>},
    {"Discrete",
     Shaper::Basic,
     {{"Spacing", &percentControl, 0.2f, "Keeps every partial, every second, up to every sixteenth"},
      {"Offset", &percentControl, 0, "The first partial that is kept"},
      {"Soft", &percentControl, 0, "How much of the others remains"}},
     shape<discrete>},
    {"5 Sines",
     Shaper::Basic,
     {{"Sine 1", &percentControl, 0, "Place of the first sine, partial 1 to 32"},
      {"Sine 2", &percentControl, 0.101f, "Place of the second"},
      {"Sine 3", &percentControl, 0.161f, "Place of the third"},
      {"Sine 4", &percentControl, 0.256f, "Place of the fourth"},
      {"Sine 5", &percentControl, 0.371f, "Place of the fifth"}},
     shape<fiveSines>},
};

}  // namespace

std::span<const Shaper> basicShapers() {
    return kinds;
}

}  // namespace Zov::Spectral
