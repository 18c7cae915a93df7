#include "tests/engine/modules/suite/Subject.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "tests/support/RealTimeGuard.h"

using namespace Zov::N4;

namespace {

std::string partsFor(const std::string& type) {
    return RunningModule::withListeners(type, findModuleType(type)->kind <= MidiModule ? 3 : 0);
}

struct Gesture {
    int sixteenth;  // of the piece
    int status, data1, data2;
};
// clang-format off
constexpr Gesture gestures[] = {
    {0, 0x90, 36, 120},  {0, 0x90, 60, 100},  {1, 0xB0, 1, 90},    {2, 0x90, 64, 40},   {2, 0x90, 67, 127},
    {3, 0x90, 49, 90},   {3, 0x90, 50, 60},   {3, 0xD0, 80, 0},    {4, 0xE0, 0, 96},    {5, 0x80, 49, 64},
    {5, 0x80, 50, 64},   {5, 0x80, 64, 30},   {6, 0xE0, 0, 64},    {6, 0xB0, 64, 127},  {7, 0x90, 48, 70},
    {7, 0x80, 60, 64},   {8, 0x90, 60, 20},   {8, 0x90, 81, 110},  {9, 0xB0, 64, 0},    {9, 0x80, 67, 64},
    {10, 0x80, 48, 64},  {10, 0x80, 81, 64},  {10, 0x80, 60, 100}, {11, 0x80, 36, 64},  {12, 0x90, 62, 90},
    {13, 0x80, 62, 64},  {15, 0xB0, 1, 0},    {15, 0xD0, 0, 0},
};
// clang-format on

}  // namespace

// A buzzing tone with vibrato, a little out of tune, in bursts that decay; then noise, then next to nothing.
const SurroundSignal& music() {
    static const SurroundSignal signal = [] {
        constexpr int frames = 48000, burst = 6000;
        std::minstd_rand random(3);
        SurroundSignal made;
        for (std::size_t channel = 0; channel < made.size(); ++channel) {
            double phase = 0.1 * static_cast<double>(channel);
            for (int i = 0; i < frames; ++i) {
                constexpr float levels[] = {0.9f, 0.4f, 0.002f, 0.7f, 0.05f, 1.2f, 0.2f, 0.0005f};
                phase += (i < frames / 2 ? 226 : 301) * (1 + 0.01 * std::sin(i * 0.0007)) / 48000;
                const auto tone = static_cast<float>(2 * (phase - std::floor(phase)) - 1);
                const float hiss = static_cast<float>(random() % 2001) / 1000 - 1,
                            share = i / burst == 3 ? 0.9f : 0.05f;
                made[channel].push_back(levels[i / burst] * std::exp(-1.5f * static_cast<float>(i % burst) / burst) *
                                        (tone + (hiss - tone) * share) * (1 - 0.1f * static_cast<float>(channel)));
            }
        }
        return made;
    }();
    return signal;
}

Subject::Subject(const std::string& type, float sampleRate, int channels)
    : RunningModule(partsFor(type), sampleRate, 512, channels),
      kind(findModuleType(type)->kind),
      habits(habitsOf(type)) {
    for (int i = 0; i < module->getParameterCount(true); ++i) {
        const ParameterRecord* record = module->getParameterInfo(i);
        if (!record || !record->key || record->isDataSlot()) continue;
        values.push_back(i);
        const bool fixed = std::ranges::any_of(habits.fixed, [&](auto& pair) { return pair.first == record->key; });
        if (!fixed && record->flags != fourCharCode("butn")) free.push_back(i);
    }
    for (int key = 0; key < std::max(400, module->getParameterCount(true) + 16); ++key) dataKeys.push_back(key);
    for (const char* code : {"lfo ", "omtl", "imtl", "ltcy", "PTFW", "curp", "lpfr", "grve", "mgrv", "nwgr", "patt",
                             "metr", "met2", "omtr", "rmtl", "rmtr", "KNEE", "LAH5", "chgd", "crps", "beat", "keyr",
                             "prer", "play", "strt", "tran", "dfvl", "acnt", "adds", "chrd", "tune", "gTxt"})
        dataKeys.push_back(fourCharCode(code));
    for (const char* code :
         {"stop", "untr", "reco", "scal", "imai", "edit", "ele1", "ele2", "menu", "slA2", "slB2", "stld"})
        dataKeys.push_back(fourCharCode(code));  // of sequencers
    for (const char* code : {"dels", "movs", "aush", "seve", "trig", "reci"})
        dataKeys.push_back(fourCharCode(code));  // of slices and groups
    if (kind == InstrumentModule || kind == MidiModule)
        for (const char* code : {"CADi", "CADs", "rand", "esbf", "chnk", "chna"})
            dataKeys.push_back(fourCharCode(code));
    if (habits.setUp) habits.setUp(*this);
    setFixed();
}

void Subject::setFixed() {
    for (const auto& [key, value] : habits.fixed) set(key, value);
}

void Subject::setRound(int round) {
    std::mt19937 random(round);
    // In every second round half of the values stay, or some switch would nearly always make the module silent.
    for (const int index : free)
        if (const float value = static_cast<float>(random() % 1001) / 1000; round > 0 && (round % 2 || random() % 2))
            module->setParameter(index, value);
    poll();
    reset();
}

void Subject::setLive(int index, float value) {
    const RealTimeGuard guard;
    const RenderScope rendering;
    module->setParameter(index, value);
}

Take Subject::play(int frames, std::span<const int> blocks) {
    Take take;
    heard.clear();
    const std::int64_t start = now;
    const int length = frames / 16, loop = static_cast<int>(music()[0].size());
    for (int sixteenth = 0; sixteenth < 16; ++sixteenth) {
        for (const Gesture& gesture : gestures)
            if (gesture.sixteenth == sixteenth) midi(gesture.status, gesture.data1, gesture.data2);
        SurroundSignal piece;
        for (int channel = 0; channel < stream.outputChannelCount(); ++channel) {
            piece[channel].resize(length);
            for (int i = 0; i < length; ++i) piece[channel][i] = music()[channel][(sixteenth * length + i) % loop];
        }
        piece = processAll(std::move(piece), blocks);
        for (std::size_t channel = 0; channel < piece.size(); ++channel)
            take.sound[channel].insert(take.sound[channel].end(), piece[channel].begin(), piece[channel].end());
    }
    take.events = heard;
    for (HeardEvent& event : take.events) event.frame -= start;
    return take;
}

// Here and below no call draws twice: the compiler would choose the order.
void Subject::turnAtRandom(std::minstd_rand& random, int steps) {
    if (values.empty()) return;
    const float value = static_cast<float>(random() % (steps + 1)) / static_cast<float>(steps);
    setLive(values[random() % values.size()], value);
}

float Subject::playAtRandom(std::minstd_rand& random, int frames) {
    const auto below = [&](std::size_t limit) { return static_cast<int>(random() % limit); };
    const int action = below(20);
    if (action < 7) {
        keysDown_.push_back(action < 2 ? below(128) : 36 + below(action < 4 ? 12 : 36));
        if (std::ranges::count(keysDown_, keysDown_.back()) > 1)
            keysDown_.pop_back();
        else
            noteOn(keysDown_.back(), 1 + below(127));
    } else if (action < 13 && !keysDown_.empty()) {
        const auto key = keysDown_.begin() + below(keysDown_.size());
        midi(below(2) ? MidiEvent::NoteOff : MidiEvent::NoteOn, *key, 0);
        keysDown_.erase(key);
    } else if (action == 13 || action == 14) {
        const int position = below(2) * 127;
        midi(MidiEvent::Controller, below(4) ? MidiController::Sustain : MidiController::Sostenuto, position);
    } else if (action == 15) {
        midi(MidiEvent::PitchBend, 127, below(3) * 63);
    } else if (action == 16) {
        const int position = below(128);
        midi(below(2) ? MidiEvent::Controller : MidiEvent::ChannelPressure, MidiController::ModWheel, position);
    } else if (action == 17) {
        jumpTo(below(4000) / 100.0 - 20);
    } else if (action == 18) {
        setTempo(40 + below(200));
    } else if (action == 19) {
        setPlaying(below(3) > 0);
    }
    static const StereoSignal source = noise(8192, 1);
    SurroundSignal input;
    for (std::size_t channel = 0; channel < input.size(); ++channel) {
        const auto first = source[channel % 2].begin() + below(8193 - frames);
        input[channel].assign(first, first + frames);
    }
    return peakOf(processAll(std::move(input)));
}

void Subject::letGo() {
    for (const int key : std::exchange(keysDown_, {})) noteOff(key);
    midi(MidiEvent::Controller, MidiController::Sustain, 0);
    midi(MidiEvent::Controller, MidiController::Sostenuto, 0);
}

float distance(const SurroundSignal& a, const SurroundSignal& b) {
    SurroundSignal difference = a;
    for (std::size_t channel = 0; channel < a.size(); ++channel)
        for (std::size_t i = 0; i < a[channel].size(); ++i) difference[channel][i] -= b[channel][i];
    return peakOf(difference);
}

std::string firstDifference(const std::vector<HeardEvent>& a, const std::vector<HeardEvent>& b, int frames) {
    const auto text = [](const HeardEvent& heard) {
        const MidiEvent& e = heard.event;
        std::ostringstream out;
        out << std::fixed;
        out.precision(3);
        out << std::hex << +e.status << std::dec << ' ' << +e.data1 << ' ' << +e.data2 << " to " << heard.listener;
        const bool hasPitch = e.status == MidiEvent::Retune || e.status == MidiEvent::PitchState;
        for (const float x :
             {hasPitch ? e.pitch : static_cast<float>(e.transposition), e.finePitch, e.gain, e.pan, e.cutoff, e.decay,
              static_cast<float>(e.slice), static_cast<float>(e.chord), static_cast<float>(e.alternation),
              static_cast<float>(e.releaseHeld), e.start > 0.01f ? 1.f : 0.f})
            out << ' ' << x + 0.0f;
        return out.str();
    };
    // Events that are that close may change places.
    std::vector<HeardEvent> left = b;
    for (const HeardEvent& wanted : a) {
        const auto found = std::ranges::find_if(left, [&](const HeardEvent& other) {
            return std::abs(other.frame - wanted.frame) <= frames && text(other) == text(wanted);
        });
        if (found == left.end()) return "missing at " + std::to_string(wanted.frame) + ": " + text(wanted);
        left.erase(found);
    }
    return left.empty() ? "" : "extra at " + std::to_string(left[0].frame) + ": " + text(left[0]);
}
