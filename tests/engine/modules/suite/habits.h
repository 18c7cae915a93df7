// Where a module can't hold what the suite asks of all, or needs something before it can.
#pragma once

#include <string>
#include <utility>
#include <vector>

class RunningModule;

enum Trait : unsigned {
    NeverRests = 1 << 0,        // sounds for ever
    KeepsPast = 1 << 1,         // a reset doesn't clear all; a new sample rate does
    FollowsBlocks = 1 << 2,     // something moves once a block
    LeavesSoundAlone = 1 << 3,  // an effect that only looks, or an instrument without a sound
    PlaysNoNotes = 1 << 4,      // an instrument that keys mean nothing to
    LeavesNotesOn = 1 << 5,     // a MIDI part that starts notes that nobody ends
};

struct Habits {
    unsigned traits = 0;
    std::vector<std::string> unheard = {};                  // keys that the suite can't see work; * matches anything
    std::vector<std::pair<std::string, float>> fixed = {};  // values that it needs to sound, rest or let go
    std::vector<int> keysWithAddresses = {};                // data whose bytes can't be checked, only trusted
    int note = 60;                                          // one that it plays
    void (*setUp)(RunningModule&) = nullptr;                // gives it a file or a pattern
};

Habits habitsOf(const std::string& module);
