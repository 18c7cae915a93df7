// The patterns of the step sequencer: eight lanes of 64 steps, each lane with a clock of its own.
#pragma once

#include <array>
#include <cstdint>

#include "engine/patterns/Image.h"
#include "framework/realtime.h"

namespace Zov::N4::stepLanes {

inline constexpr int laneCount = 8, stepCount = 64, furthestOffset = 24;

struct Duration {
    const char* name;
    double quarterNotes;
};
// Here "T" is a third longer than the straight value, "P" a half.
inline constexpr Duration stepRates[] = {{"1/32", 0.125},    {"1/32T", 1.0 / 6}, {"1/16", 0.25},
                                         {"1/16T", 1.0 / 3}, {"1/8", 0.5},       {"1/8T", 2.0 / 3}};
// clang-format off
inline constexpr Duration noteLengths[] = {
    {"1/64", 0.0625}, {"1/64P", 0.09375}, {"1/64T", 1.0 / 12},
    {"1/32", 0.125},  {"1/32P", 0.1875},  {"1/32T", 1.0 / 6},
    {"1/16", 0.25},   {"1/16P", 0.375},   {"1/16T", 1.0 / 3},
    {"1/8", 0.5},     {"1/8P", 0.75},     {"1/8T", 2.0 / 3},
    {"1/4", 1},       {"1/4P", 1.5},      {"1/4T", 4.0 / 3},
    {"1/2", 2},       {"1/2P", 3},        {"1/2T", 8.0 / 3},
    {"4/4", 4}, {"5/4", 5}, {"6/4", 6}, {"7/4", 7}, {"8/4", 8}, {"12/4", 12}, {"16/4", 16},
};

struct Voicing {
    const char* name;
    std::array<int, 5> intervals;  // above the root; none for a single note
};
inline constexpr Voicing voicings[] = {
    {"-", {}},
    {"Major",      {7, 12, 16, 19, 24}},    {"minor",      {7, 12, 15, 19, 24}},
    {"Major 7",    {7, 10, 16, 19, 24}},    {"minor 7",    {7, 10, 15, 19, 24}},
    {"Major 6",    {7, 9, 16, 19, 24}},     {"minor 6",    {7, 9, 15, 19, 24}},
    {"Major Maj7", {7, 11, 16, 19, 24}},    {"minor Maj7", {7, 11, 15, 19, 24}},
    {"Aug",        {8, 12, 16, 20, 24}},    {"Aug 7",      {8, 10, 16, 20, 24}},
    {"Major b5",   {6, 12, 16, 18, 24}},    {"minor 7b5",  {6, 10, 15, 18, 24}},
    {"Major 7b5",  {6, 11, 16, 18, 24}},    {"dim",        {6, 12, 15, 18, 24}},
    {"dim 7",      {6, 9, 15, 18, 24}},     {"sus4",       {7, 12, 17, 19, 24}},
    {"7sus4",      {7, 10, 17, 19, 24}},    {"sus2",       {7, 12, 14, 19, 24}},
    {"Major 9",    {7, 10, 16, 19, 26}},    {"minor 9",    {7, 10, 15, 19, 26}},
    {"Major add9", {7, 12, 16, 19, 26}},    {"minor add9", {7, 12, 15, 19, 26}},
    {"Major 6/9",  {7, 9, 16, 19, 26}},     {"minor 6/9",  {7, 9, 15, 19, 26}},
    {"Major maj9", {7, 11, 16, 19, 26}},    {"Major 7b9",  {7, 10, 16, 19, 25}},
};
// clang-format on

// These three are their own image.
struct StepRecord {
    std::int32_t on = 0;
    std::int32_t offset = 0;  // semitones
    std::int32_t velocity = 100;
    std::int32_t chord = 0, length = 6;  // places in voicings and noteLengths
    float value = 0;                     // of an automation lane, -1..1
};

struct StepLane {
    enum Type : std::int32_t { Notes, Automation };

    std::int32_t active = 0;  // it is played
    std::int32_t type = Notes;
    std::int32_t rate = 2;  // place in stepRates
    std::int32_t pingPong = 0;
    std::int32_t loopStart = 0, loopEnd = 16;  // steps
    std::array<StepRecord, stepCount> steps = {};
};

struct StepPattern {
    StepPattern();  // empty; all lanes but the first for automation

    // A shorter image leaves the rest as it is, and each field is brought into its range. False for a longer one.
    bool read(ImageView image);

    std::array<StepLane, laneCount> lanes;
};
static_assert(sizeof(StepPattern) == 12480);

// Where the audio thread plays it while it is edited. Each field is in its range, but they may be of two edits.
struct SharedLane {
    struct Step {
        Relaxed<std::int32_t> on, offset, velocity, chord, length;
        Relaxed<float> value;

        StepRecord get() const { return {on, offset, velocity, chord, length, value}; }
    };

    StepLane get() const;
    void set(const StepLane& lane);

    Relaxed<std::int32_t> active, type, rate, pingPong, loopStart, loopEnd;
    std::array<Step, stepCount> steps;
};

struct SharedPattern {
    StepPattern get() const;
    void set(const StepPattern& pattern);

    std::array<SharedLane, laneCount> lanes;
};

}  // namespace Zov::N4::stepLanes
