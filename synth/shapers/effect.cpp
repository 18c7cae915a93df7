// Effect shapers: movement and width.
#include "synth/shapers/groups.h"
#include "synth/shapers/spectrumTools.h"

namespace Zov::Spectral {
namespace {

const kxParameterTypeString waves{"Sine|Saw|Square|Rand."};
const kxParameterTypeString widths{"Odd/Ev|Rand.|Lo/Hi"};

// Adds time and stays precise over long notes.
float advance(float& turns, float by) {
    turns += by;
    return turns -= std::floor(turns);
}

struct Beats {
    float left[Spectrum::size], right[Spectrum::size];  // where each partial's beat starts, in turns
    float harmonics[Spectrum::size];  // the nearest, which for a second tone isn't the partial's number
    Premises premises;
    float turns;  // of the fundamental's
};

// What is heard when a second bank of partials, slightly out of tune, plays along: each partial beats, the higher the
// faster. Whole turns of the fundamental's beat are whole turns of every partial's.
void detuned(const ShaperMoment& t, Spectrum& s) {
    const float cents = 50 * t.main * t.main;
    Beats& beats = memoryOf<Beats>(t);
    const float beat = advance(beats.turns, t.tick * t.fundamental * (exp2Of(cents / 1200) - 1));
    const float other = 0.5f * t.adjust[0], own = 1 - other, stereo = t.adjust[1];
    const float even = 1 / (own * own + other * other), swing = 2 * own * other * even;
    if (beats.premises.changeTo(s, {stereo}))
        for (int i = 0; i < s.count; ++i) {
            const std::uint32_t seed = t.seed + static_cast<std::uint32_t>(i) * 77u;
            const float phase = hash01(seed), apart = stereo * (hash01(seed + 1) - 0.5f);
            beats.harmonics[i] = std::floor(s.ratio[i] + 0.5f);
            beats.left[i] = phase + apart;
            beats.right[i] = phase - apart;
        }
    for (int i = 0; i < s.count; ++i) {
        const float phase = beats.harmonics[i] * beat;
        s.left[i] *= std::sqrt(std::max(1 + swing * sineOf(phase + beats.left[i]), 0.0f));
        s.right[i] *= std::sqrt(std::max(1 + swing * sineOf(phase + beats.right[i]), 0.0f));
    }
}

// The wave has a turn's length and levels of 0..1. A loop for each, since one that chooses can't work in vectors.
template <typename Wave>
void swing(const ShaperMoment& t, Spectrum& s, Wave wave) {
    const float time = t.memory[0] += t.tick * 0.1f * exp2Of(8.96578f * t.adjust[0]);
    const float depth = t.main, spread = t.adjust[2] / 4;
    for (int i = 0; i < s.count; ++i) s.level[i] *= 1 - depth + depth * wave(time + spread * static_cast<float>(i));
}

void modulator(const ShaperMoment& t, Spectrum& s) {
    switch (waves.stepOf(t.adjust[1])) {
        case 0: return swing(t, s, [](float p) { return 0.5f + 0.5f * sineOf(p - std::floor(p) + 0.25f); });
        case 1: return swing(t, s, [](float p) { return 1 - (p - std::floor(p)); });
        case 2: return swing(t, s, [](float p) { return p - std::floor(p) < 0.5f ? 1.0f : 0.0f; });
        default: return swing(t, s, [seed = t.seed](float p) { return wander(seed, p); });
    }
}

void phaser(const ShaperMoment& t, Spectrum& s) {
    const float speed = 2 * t.adjust[2] - 1;
    const float sweep = t.main + advance(t.memory[0], 4 * speed * std::abs(speed) * t.tick);
    const float depth = t.adjust[0] / 2, notches = 0.5f + 3 * t.adjust[1];  // in an octave
    const auto notch = [&](int i, float octaves) { s.level[i] *= 1 - depth * (1 + sineOf(notches * octaves - sweep)); };
    if (s.retuned)
        for (int i = 0; i < s.count; ++i) notch(i, log2Of(s.ratio[i]));
    else
        for (int i = 0; i < s.count; ++i) notch(i, harmonic.log2[i]);
}

// Where partials go, -1..1. The lowest stay near the centre, where they keep the sound in balance.
struct SideTable {
    SideTable() {
        for (int i = 0; i < Spectrum::size; ++i) {
            const float n = static_cast<float>(i + 1), reach = (n - 1) / (n + 1);
            alternate[i] = i & 1 ? -reach : reach;
            random[i] = (2 * hash01(static_cast<std::uint32_t>(i) * 31u + 5u) - 1) * reach;
        }
    }
    PartialBank::Array alternate{}, random{};
};
const SideTable sideTable;

void stereo(const ShaperMoment& t, Spectrum& s) {
    enum { Alternate, Random, Rising };
    const int mode = widths.stepOf(t.adjust[0]);
    const float width = t.main;
    if (mode == Rising) {
        for (int i = 0; i < s.count; ++i) panPartial(s, i, width * (0.3f * log2Of(s.ratio[i]) - 0.9f));
    } else {
        const PartialBank::Array& sides = mode == Random ? sideTable.random : sideTable.alternate;
        for (int i = 0; i < s.count; ++i) panPartial(s, i, width * sides[i]);
    }
}

void pan(const ShaperMoment& t, Spectrum& s) {
    const float position = 2 * t.main - 1, spread = 2 * (2 * t.adjust[0] - 1);
    for (int i = 0; i < s.count; ++i) panPartial(s, i, position + spread * (log2Of(s.ratio[i]) / 9 - 0.5f));
}

void blur(const ShaperMoment& t, Spectrum& s) {
    float means[Spectrum::size];
    neighbourMeans(s, 31 * t.main * t.main, means);
    const float seconds = 2 * t.adjust[0] * t.adjust[0];
    const float follow = 1 - exp2Of(-1.442695f * t.tick / (seconds + 0.0002f));
    float* held = t.memory;
    for (int i = 0; i < s.count; ++i) {
        held[i] += follow * (means[i] - held[i]);
        s.level[i] = held[i];
    }
    s.ringing |= largestLevel(s) > 1e-4f;
}

const kxParameterTypeSquared detune{0, 50, "%.1f", "cents"}, blurTime{0, 2, "%.2f", "s"};
const kxParameterTypeExp swingRate{0.1f, 50, nullptr, "Hz"};

const Shaper kinds[] = {
    {"Detuned",
     Shaper::Effect,
     {{"Detune", &detune, 0.4f, "Adds a second set of partials up to 50 cents away"},
      {"Mix", &percentControl, 0.8f, "Volume of the second set"},
      {"Stereo", &percentControl, 0.6f, "Lets left and right beat apart"}},
     shape<detuned>,
     floatsOf<Beats>},
    {"Modulator",
     Shaper::Effect,
     {{"Depth", &percentControl, 0.7f, "How deep the volume of the partials swings"},
      {"Rate", &swingRate, 0.6f, "Speed, from 0.1 to 50 Hz"},
      {"Shape", &waves, 0, "Form of the swing"},
      {"Spread", &percentControl, 0.3f, "Lets it run through the spectrum like a wave"}},
     shape<modulator>,
     1},
    {"Phaser",
     Shaper::Effect,
     {{"Sweep", &percentControl, 0.5f, "Moves the notches through the spectrum"},
      {"Depth", &percentControl, 0.9f, "Depth of the notches"},
      {"Notches", &percentControl, 0.3f, "How many there are"},
      {"Speed", &bipolarControl, 0.65f, "Lets them rise or fall by themselves"}},
     shape<phaser>,
     1},
    {"Stereo",
     Shaper::Effect,
     {{"Width", &percentControl, 0.6f, "Moves partials to both sides"},
      {"Mode", &widths, 0, "Odd and even ones, by chance, or from low to high"}},
     shape<stereo>},
    {"Pan",
     Shaper::Effect,
     {{"Pan", &percentControl, 0.5f, "From left to right"},
      {"Spread", &bipolarControl, 0.5f, "Moves lows and highs apart"}},
     shape<pan>},
    {"Blur",
     Shaper::Effect,
     {{"Blur", &percentControl, 0.4f, "Levels out neighbouring partials"},
      {"Time", &blurTime, 0.2f, "Levels out changes in time, up to 2 s"}},
     shape<blur>,
     Spectrum::size},
};

}  // namespace

std::span<const Shaper> effectShapers() {
    return kinds;
}

}  // namespace Zov::Spectral
