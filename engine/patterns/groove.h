// How far grooves and quantizing move a position from its straight time.
#pragma once

#include <array>

#include "framework/realtime.h"

namespace Zov::N4 {

enum class GrooveMode { Master, Swing32, Swing16, Swing8, Swing4, LaidBack, Ahead, Random };

// An offset for each sixteenth of four quarter notes.
using GrooveTable = std::array<float, 16>;
using SharedGrooveTable = std::array<Relaxed<float>, 16>;
static_assert(sizeof(SharedGrooveTable) == sizeof(GrooveTable));

// Both only delay. The sequencers don't agree on which of them is "Laid Back" and which "Ahead".
inline constexpr GrooveTable halfBarGroove = {0.4f, 0.3f, 0.15f, 0.25f, 0.3f, 0.2f, 0, 0.2f,
                                              0.4f, 0.3f, 0.15f, 0.25f, 0.3f, 0.2f, 0, 0.2f};
inline constexpr GrooveTable wholeBarGroove = {0.4f, 0.35f, 0.1f, 0.3f, 0.3f, 0.3f,  0.2f, 0.3f,
                                               0.2f, 0.3f,  0.1f, 0.3f, 0.3f, 0.35f, 0.2f, 0.3f};

// The remainder by a period above 0, never negative.
double foldInto(double position, double period);

// How much later than straight time a position swings: from 0 up to a third of the period at the off-beat and back.
double wrapPosition(double position, double period);

// Between the entries of a table of 16, which begins anew with each bar.
template <typename Offset>
double tableOffset(const Offset* table, double position, double barLength) {
    const double sixteenths = 4 * foldInto(position, barLength);
    const int before = static_cast<int>(sixteenths);
    const double share = sixteenths - before;
    return (1 - share) * static_cast<float>(table[before % 16]) + share * static_cast<float>(table[(before + 1) % 16]);
}

// In units, before the part's own depth. `master` may be null. "Random" answers its longest delay, for the caller to
// scale by a draw of its own.
double grooveOffset(GrooveMode mode, double position, double barLength, const Relaxed<float>* master);

// The way to the nearest line of the grid, the earlier of two that are as near; 0 for a grid below 0.1.
double quantizeOffset(double position, double grid);

// The nearest line of the grid, the later of two that are as near.
double onGrid(double position, double grid);

}  // namespace Zov::N4
