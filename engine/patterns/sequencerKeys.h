// The data that sequencers exchange with their editors, the parts below them and the owner of the engine.
#pragma once

#include <array>
#include <cstdint>

#include "framework/interfaces.h"

namespace Zov::N4 {

inline constexpr int patternSlots = 12;
inline bool isPatternSlot(int slot) {
    return slot >= 0 && slot < patternSlots;
}

namespace SequencerKey {
enum : int {
    Play = fourCharCode("play"),         // set; to the owner with one byte: whether the part runs
    Stop = fourCharCode("stop"),         // set
    Release = fourCharCode("untr"),      // set: the pad that started a pattern goes up
    Record = fourCharCode("reco"),       // set: one byte
    Pattern = fourCharCode("patt"),      // get, set: int32, the one that plays
    Transport = fourCharCode("tran"),    // get: TransportDisplay
    Beat = fourCharCode("beat"),         // get: int32 0..3
    ImportToAll = fourCharCode("imai"),  // set: a MIDI file
    Scale = fourCharCode("scal"),        // set, and to the owner: ScaleMessage

    // These may come on the audio thread.
    PreRender = fourCharCode("prer"),   // set: one byte; 0 carries out the requests, another drops them and stops
    Position = fourCharCode("curp"),    // get while it runs: float, units from the loop's start
    FramesLeft = fourCharCode("lpfr"),  // get while it runs: int32, to the loop's end
    Groove = fourCharCode("grve"),      // get: GrooveTable

    StartPosition = fourCharCode("strt"),    // to the instance: float
    DefaultVelocity = fourCharCode("dfvl"),  // asked of the owner: int32 0..127

    // Only reported.
    ViewChanged = fourCharCode("vwpt"),
    RandomizeChanged = fourCharCode("rand"),
    CurrentEvent = fourCharCode("crev"),
};
}

struct TransportDisplay {
    enum Hold : std::int32_t { NotHeld, Held, Latched };  // Held: by the editor's Play, or a pedal

    std::int32_t unused = -1, running = -1, recording = -1, hold = -1;
    std::array<std::int32_t, 3> spare = {-1, -1, -1};
};

struct ScaleMessage {
    std::int32_t type, root;  // 0 major, 1 minor; 0 is C
    bool operator==(const ScaleMessage&) const = default;
};

}  // namespace Zov::N4
