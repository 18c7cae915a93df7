// A module as the suite meets it: set up as its habits ask, at settings and with music that are the same for all.
#pragma once

#include <random>

#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/engine/modules/suite/habits.h"

constexpr int second = 48000;

// Modules that are meant for more channels get them in some rounds.
inline int channelsIn(int round) {
    return round % 3 == 2 ? 6 : 2;
}

// The sound of the suite's piece: one second, round and round.
const SurroundSignal& music();

// What came of playing.
struct Take {
    SurroundSignal sound;
    std::vector<HeardEvent> events;  // frames count from the take's start
};

class Subject : public RunningModule {
public:
    explicit Subject(const std::string& type, float sampleRate = 48000, int channels = 2);

    bool has(Trait trait) const { return habits.traits & trait; }
    bool isEffect() const { return kind >= Zov::N4::MidiEffectModule; }
    bool isInstrument() const { return kind == Zov::N4::InstrumentModule; }
    bool playsOthers() const { return kind <= Zov::N4::MidiModule; }
    std::string keyOf(int index) { return module->getParameterInfo(index)->key; }

    // Round 0 leaves the defaults, every other one is a setting of its own. Ends with a reset.
    void setRound(int round);
    void setFixed();
    void setLive(int index, float value);  // as automation does, on the audio thread

    // A piece with sound of changing level and colour on all channels, and with keys, wheels and the pedal, all of
    // which are back at rest at its end.
    Take play(int frames, std::span<const int> blocks = {});
    void turnAtRandom(std::minstd_rand& random, int steps);  // one of the values, to one of so many steps or to 0
    // One thing that a player or the song does, then some frames of noise; answers their peak.
    float playAtRandom(std::minstd_rand& random, int frames);
    void letGo();  // of all keys and pedals

    const int kind;
    const Habits habits;
    std::vector<int> values;  // indices of all parameters that have one
    std::vector<int> free;    // of those, all but buttons and the fixed ones
    std::vector<int> dataKeys;

private:
    std::vector<int> keysDown_;
};

float distance(const SurroundSignal& a, const SurroundSignal& b);
// Empty when both hold the same events, to within so many frames; else the first that differs.
std::string firstDifference(const std::vector<HeardEvent>& a, const std::vector<HeardEvent>& b, int frames);
