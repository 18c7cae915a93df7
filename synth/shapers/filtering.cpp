// Filtering shapers: gain by frequency, by harmonic or by time. They read each partial's true place, ratio times
// fundamental, so that a second tone is filtered like the first.
#include "synth/shapers/groups.h"
#include "synth/shapers/spectrumTools.h"

namespace Zov::Spectral {
namespace {

const kxParameterTypeString slopes{"12|24|36|48"};  // dB an octave
const kxParameterTypeString seeds{"1|2|3|4|5|6|7|8|9|10|11|12|13|14|15|16"};

constexpr float keyCentre = 261.63f;  // Hz; where key tracking changes nothing

// What a ratio has to be multiplied with to become a frequency over the filter's, which the main control moves from
// `lowest` to 20 kHz.
float ratioToCutoff(const ShaperMoment& t, float keytrack, float lowest) {
    const float octaves = t.main * log2Of(20000 / lowest);
    return t.fundamental / (lowest * exp2Of(octaves + keytrack * log2Of(t.fundamental / keyCentre)));
}

float resonanceOf(float x) {
    return 0.7071f * exp2Of(4.3f * x);
}  // quality 0.7..14

// Once a low-pass has lowered the fundamental by 12 dB, each further octave takes only 2 dB more.
float sparingFundamental(float toCutoff, int stages) {
    const float perStage = 1 / static_cast<float>(stages + 1), knee = exp2Of(perStage);
    return toCutoff > knee ? knee * powerOf(toCutoff / knee, perStage / 6) : toCutoff;
}

enum class Pass { Low, High };

// The first 12 dB carry the resonance; up to three stages without one steepen the slope.
template <Pass pass>
void cut(const ShaperMoment& t, Spectrum& s) {
    const int stages = slopes.stepOf(t.adjust[1]);
    const float asSet = ratioToCutoff(t, t.adjust[2], 20);
    const float toCutoff = pass == Pass::Low ? sparingFundamental(asSet, stages) : asSet;
    const float damping = 1 / resonanceOf(t.adjust[0]);
    const float level = 1 - 0.4f * t.adjust[0];
    const bool odd = stages & 1, twice = stages & 2;
    for (int i = 0; i < s.count; ++i) {
        const float w = s.ratio[i] * toCutoff, w2 = w * w + 1e-9f;
        const float u = pass == Pass::Low ? w2 : 1 / w2;
        const float resonant = (1 - u) * (1 - u) + damping * damping * u;
        const float flat = 1 / (1 + u * u);
        s.level[i] *= level * std::sqrt((odd ? flat : 1) / resonant) * (twice ? flat : 1);
    }
}

// A filter that keeps only a band gives back most of the power, up to 18 dB.
void makeUpForBand(Spectrum& s, float powerBefore) {
    restorePower(s, powerBefore, 0.8f, 8);
}

// At its narrowest the band still reaches from one partial to the next, so that no note falls through it.
void bandpass(const ShaperMoment& t, Spectrum& s) {
    const float toCutoff = ratioToCutoff(t, t.adjust[2], 20), before = powerOfLevels(s);
    const float widest = 1 / resonanceOf(0), narrowest = std::clamp(toCutoff, 1 / resonanceOf(1), 1.0f);
    const float damping = widest * powerOf(narrowest / widest, t.adjust[0]);
    const int stages = slopes.stepOf(t.adjust[1]);
    const bool odd = stages & 1, twice = stages & 2;
    for (int i = 0; i < s.count; ++i) {
        const float w = s.ratio[i] * toCutoff, w2 = w * w + 1e-9f;
        const float passed = damping * damping * w2;
        const float power = passed / ((1 - w2) * (1 - w2) + passed);
        s.level[i] *= std::sqrt(odd ? power * power : power) * (twice ? power : 1);
    }
    makeUpForBand(s, before);
}

void comb(const ShaperMoment& t, Spectrum& s) {
    const float spacing = 20 * exp2Of(8.96578f * t.main + t.adjust[2] * log2Of(t.fundamental / keyCentre));
    const float turns = t.fundamental / spacing / 2, depth = t.adjust[0], sharp = exp2Of(3 * t.adjust[1]);
    multiplyKept(t, s, {turns, depth, sharp}, [=](float ratio) {
        const float tooth = std::abs(sineOf(ratio * turns + 0.25f));
        return 1 - depth + depth * powerOf(tooth + 1e-6f, sharp);
    });
}

// Centre and width are in octaves, the centre from the fundamental on.
void bandEQ(const ShaperMoment& t, Spectrum& s) {
    constexpr float lowest = 60;
    float centre = -log2Of(ratioToCutoff(t, t.adjust[2], lowest));
    const float toNeighbour = log2Of(1 + exp2Of(-std::max(centre, 0.0f)));
    const float width = std::max(toNeighbour / 2, 0.1f) + t.adjust[1] * (0.9f + 2 * t.adjust[1]);
    // Below the note there is nothing to shape: the control's way starts where the band touches it.
    const float start = centre - t.main * log2Of(20000 / lowest);
    if (centre < 0) centre *= std::min(1.5f * width / -start, 1.0f);

    const float gain = 8 * t.adjust[0] - 4, narrow = 1 / width;  // the gain in doublings: 24 dB
    multiplyKept(t, s, {centre, gain, narrow}, [=](float ratio) {
        const float distance = (log2Of(ratio) - centre) * narrow;
        return exp2Of(gain * exp2Of(-std::min(distance * distance, 100.0f)));
    });
}

void decay(const ShaperMoment& t, Spectrum& s) {
    const float rate = 1.442695f * t.seconds / (0.05f * exp2Of(8.6439f * t.main));  // in halvings
    const float d = 2 * t.adjust[0] - 1, bend = 1.5f * d * std::abs(d), floor = t.adjust[1] * t.adjust[1];
    for (int i = 0; i < s.count; ++i) {
        const float left = exp2Of(-rate * exp2Of(bend * log2Of(s.ratio[i])));
        s.level[i] *= left > floor ? left : floor;
    }
}

void linearLowpass(const ShaperMoment& t, Spectrum& s) {
    const float heard = heardPartials(t, s), last = 1 + (heard - 1) * t.main * t.main;
    const float slope = 1 / (1 + std::min(heard, 128.0f) * t.adjust[0] * t.adjust[0]);
    for (int i = 0; i < s.count; ++i) s.level[i] *= clamp01((last - s.ratio[i]) * slope + 1);
}

// The band leaves at one end of nine octaves and comes in at the other.
void movingFilter(const ShaperMoment& t, Spectrum& s) {
    constexpr float range = 9;
    const float speed = 2 * t.adjust[1] - 1;
    float& travelled = t.memory[0];
    travelled += 4 * speed * std::abs(speed) * t.tick / range;
    travelled -= std::floor(travelled);
    const float centre = travelled + t.main, narrow = 1.2f * exp2Of(3.3f * t.adjust[0]) * range;
    const float rest = restOf(t.adjust[2], 8), before = powerOfLevels(s);
    for (int i = 0; i < s.count; ++i) {
        const float turns = log2Of(s.ratio[i] + 1e-9f) / range - centre;
        const float distance = (turns - std::floor(turns + 0.5f)) * narrow;
        s.level[i] *= rest + (1 - rest) * exp2Of(-std::min(distance * distance, 100.0f));
    }
    makeUpForBand(s, before);
}

void brenn(const ShaperMoment& t, Spectrum& s) {
    const float heat = t.main * (6 + 9 * t.main), sparse = 0.92f - 0.7f * t.adjust[0];
    const float perHeight = 1 / (1 - sparse);
    const auto seed = static_cast<std::uint32_t>(seeds.stepOf(t.adjust[2])) * 65537u;
    float walks[Spectrum::size];
    memoryOf<Walks>(t).advance(s, seed, t.tick * 0.1f * exp2Of(7.6f * t.adjust[1]), walks);
    for (int i = 0; i < s.count; ++i) {
        const float flame = clamp01((walks[i] - sparse) * perHeight);
        s.level[i] *= 1 + heat * flame * flame;
    }
}

// Of this base, since that gets the fader with a middle.
struct BandGainType final : kxParameterTypeBiPercent {
    BandGainType() {
        min_ = -24;
        max_ = 24;
        format_ = "%+.1f";
        unit_ = "dB";
    }
};

const BandGainType bandGain;
// Frequencies are those at middle C: key tracking moves them.
const kxParameterTypeExp cutoff{20, 20000, nullptr, "Hz"};
const kxParameterTypeExp toothSpacing{20, 10000, nullptr, "Hz"};
const kxParameterTypeExp bandCentre{60, 20000, nullptr, "Hz"};
const kxParameterTypeExp flicker{0.1f, 19.4f, nullptr, "Hz"};
const kxParameterTypeExp decayTime{0.05f, 20, nullptr, "s"};

constexpr ShaperControl resoControl = {"Reso", &percentControl, 0.2f, "Emphasis around the cutoff"};
constexpr ShaperControl slopeControl = {"Slope", &slopes, 1.0f / 3, "Steepness in dB an octave"};
constexpr ShaperControl keytrackControl = {"Keytrk", &percentControl, 0.5f, "How far it follows the keyboard"};

const Shaper kinds[] = {
    {"Lowpass Filter",
     Shaper::Filtering,
     {{"Cutoff", &cutoff, 0.6f, "Takes what lies above, from 20 Hz to 20 kHz"},
      resoControl,
      slopeControl,
      keytrackControl},
     shape<cut<Pass::Low>>},
    {"Highpass Filter",
     Shaper::Filtering,
     {{"Cutoff", &cutoff, 0.36f, "Takes what lies below, from 20 Hz to 20 kHz"},
      resoControl,
      slopeControl,
      keytrackControl},
     shape<cut<Pass::High>>},
    {"Bandpass Filter",
     Shaper::Filtering,
     {{"Center", &cutoff, 0.55f, "The frequency that passes, from 20 Hz to 20 kHz"},
      {"Reso", &percentControl, 0.1f, "Narrows the band"},
      slopeControl,
      keytrackControl},
     shape<bandpass>},
    {"Comb Filter",
     Shaper::Filtering,
     {{"Spacing", &toothSpacing, 0.6f, "Distance of the teeth, from 20 Hz to 10 kHz"},
      {"Depth", &percentControl, 0.65f, "How deep the gaps between them are"},
      {"Sharp", &percentControl, 0.2f, "Narrows the teeth"},
      {"Keytrk", &percentControl, 1, "How far it follows the keyboard"}},
     shape<comb>,
     floatsOf<KeptFactors>},
    {"Band EQ",
     Shaper::Filtering,
     {{"Freq", &bandCentre, 0.6f, "Centre of the band, from 60 Hz to 20 kHz"},
      {"Gain", &bandGain, 0.67f, "Raises or lowers it by up to 24 dB"},
      {"Width", &percentControl, 0.3f, "Width of the band, from one partial to three octaves"},
      {"Keytrk", &percentControl, 0, "How far it follows the keyboard"}},
     shape<bandEQ>,
     floatsOf<KeptFactors>},
    {"Decay",
     Shaper::Filtering,
     {{"Time", &decayTime, 0.4f, "How fast the partials die away, from 50 ms to 20 s"},
      {"Damping", &bipolarControl, 0.8f, "Right: high partials die first. Left: low ones"},
      {"Floor", &percentControl, 0, "What remains in the end"}},
     shape<decay>},
    {"Linear Lowpass",
     Shaper::Filtering,
     {{"Cutoff", &percentControl, 0.4f, "The last partial that passes, from the fundamental to the highest"},
      {"Slope", &percentControl, 0.3f, "From a hard edge to a long slope"}},
     shape<linearLowpass>},
    {"Moving Filter",
     Shaper::Filtering,
     {{"Position", &percentControl, 0.3f, "Where in the spectrum the band starts"},
      {"Reso", &percentControl, 0.3f, "Narrows the band"},
      {"Speed", &bipolarControl, 0.7f, "How fast it rises or falls, round and round"},
      {"Depth", &percentControl, 0.6f, "How much is taken outside of the band"}},
     shape<movingFilter>,
     1},
    {"Brenn",
     Shaper::Filtering,
     {{"Heat", &percentControl, 0.35f, "Height of the flames: partials that flare up by chance"},
      {"Peaks", &percentControl, 0.4f, "How many burn at a time"},
      {"Speed", &flicker, 0.4f, "How fast they flicker"},
      {"Seed", &seeds, 0, "Another fire"}},
     shape<brenn>,
     floatsOf<Walks>},
};

}  // namespace

std::span<const Shaper> filteringShapers() {
    return kinds;
}

}  // namespace Zov::Spectral
