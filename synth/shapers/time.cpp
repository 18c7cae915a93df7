// Time shapers: they remember the spectrum and go on after the note.
#include "synth/parameters.h"
#include "synth/shapers/groups.h"
#include "synth/shapers/spectrumTools.h"

namespace Zov::Spectral {
namespace {

const kxParameterTypeString offOn{"Off|On"};

constexpr float inaudible = 1e-4f;

struct Tail {
    float held[Spectrum::size];
    KeptFactors falls;  // what a tick leaves
};

void tail(const ShaperMoment& t, Spectrum& s) {
    const float length = 0.15f * exp2Of(7.0589f * t.main), level = t.adjust[0];  // seconds to a tenth
    const float rate = -3.32193f * t.tick / length, damping = 0.7f * t.adjust[1];
    Tail& tail = memoryOf<Tail>(t);
    tail.falls.update(s, {rate, damping}, [=](float ratio) { return exp2Of(rate * powerOf(ratio, damping)); });
    for (int i = 0; i < s.count; ++i) {
        const float now = s.level[i], left = tail.held[i] * tail.falls.factors[i], ringing = level * left;
        tail.held[i] = now > left ? now : left;
        s.level[i] = now > ringing ? now : ringing;
    }
    s.ringing |= largestLevel(s) > inaudible;
}

// An echo of the spectrum: a ring of 64 moments that spans the echo's time, each with the levels of 64 bands. The first
// 32 partials have a band of their own.
struct Echo {
    static constexpr int moments = 64, bands = 64;

    float ring[moments][bands];
    float collected[bands];  // the loudest levels of the present moment
    float place;             // in the ring
    float quietMoments;      // since anything was recorded
};
static_assert(floatsOf<Echo> <= shaperMemory);

struct BandTable {
    BandTable() {
        for (int i = 0; i < Spectrum::size; ++i)
            band[i] = i < 32 ? i : 32 + static_cast<int>(7.99f * std::log2(static_cast<float>(i) / 32));
        for (int i = Spectrum::size - 1; i >= 0; --i) octaves[band[i]] = std::log2(static_cast<float>(i + 1));
    }
    std::array<int, Spectrum::size> band;
    std::array<float, Echo::bands> octaves;  // from the fundamental up to where the band begins
};
const BandTable bandTable;

// Seconds from 20 ms to 2 s, or the song's note lengths from 1/32 to two bars.
float momentsInTick(const ShaperMoment& t) {
    if (t.adjust[1] < 0.5f) return Echo::moments * t.tick / (0.02f * exp2Of(6.6439f * t.main));
    const int length = static_cast<int>(19 * (1 - t.main) + 0.5f);
    return Echo::moments * static_cast<float>(t.tickBeats) / noteLengths[length];
}

void repeater(const ShaperMoment& t, Spectrum& s) {
    Echo& e = memoryOf<Echo>(t);
    const int moment = static_cast<int>(e.place);
    const float share = e.place - static_cast<float>(moment);
    const float* now = e.ring[moment];
    const float* next = e.ring[(moment + 1) % Echo::moments];
    float echo[Echo::bands];
    for (int b = 0; b < Echo::bands; ++b) {
        const float damping = exp2Of(-0.22f * t.adjust[2] * (1 + t.adjust[2]) * bandTable.octaves[b]);
        echo[b] = (now[b] + share * (next[b] - now[b])) * 0.97f * t.adjust[0] * damping;
    }
    // Bands hold level times harmonic, which is even for a sawtooth.
    for (int i = 0; i < s.count; ++i) {
        const int b = bandTable.band[i];
        s.level[i] = std::max(s.level[i], echo[b] * harmonic.inverse[i]);
        e.collected[b] = std::max(e.collected[b], s.level[i] * harmonic.number[i]);
    }

    e.place += std::min(momentsInTick(t), static_cast<float>(Echo::moments));
    const int reached = static_cast<int>(e.place);
    if (reached > moment) {
        const float loudest = *std::max_element(e.collected, e.collected + Echo::bands);
        e.quietMoments = loudest > inaudible ? 0 : e.quietMoments + static_cast<float>(reached - moment);
        for (int m = moment; m < reached; ++m) std::copy_n(e.collected, Echo::bands, e.ring[m % Echo::moments]);
        std::fill_n(e.collected, Echo::bands, 0.0f);
        e.place -= static_cast<float>(reached / Echo::moments * Echo::moments);
    }
    s.ringing |= e.quietMoments < Echo::moments + 1;
}

const kxParameterTypeExp tailLength{0.15f, 20, nullptr, "s"};
const kxParameterTypeExp echoTime{0.02f, 2, nullptr, "s"};
const kxParameterTypeString echoLengths{
    "1/32|1/16T|1/32D|1/16|1/8T|1/16D|1/8|1/4T|1/8D|1/4|1/2T|1/4D|2/4|5/8|3/4|7/8|4/4|5/4|6/4|8/4"};

const Shaper kinds[] = {
    {"Tail",
     Shaper::Time,
     {{"Length", &tailLength, 0.5f, "How long each partial rings on, from 150 ms to 20 s"},
      {"Level", &percentControl, 0.7f, "Volume of what rings on"},
      {"Damping", &percentControl, 0.4f, "Lets high partials die sooner"}},
     shape<tail>,
     floatsOf<Tail>},
    {"Repeater",
     Shaper::Time,
     {{"Time", &echoTime, 0.6f, "Time between the echoes of the spectrum, from 20 ms to 2 s"},
      {"Feedb", &percentControl, 0.6f, "How long the echoes go on"},
      {"Sync", &offOn, 0, "Time follows the song: 1/32 to 8/4"},
      {"Damping", &percentControl, 0.2f, "Takes highs from each echo"}},
     shape<repeater>,
     floatsOf<Echo>,
     {2, &echoLengths}},
};

}  // namespace

std::span<const Shaper> timeShapers() {
    return kinds;
}

}  // namespace Zov::Spectral
