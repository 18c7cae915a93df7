// The song's tempo and place in the units of a pattern: a unit is a quarter note divided by the speed factor.
#pragma once

#include "framework/kxStreamInfo.h"

namespace Zov::N4 {

// What a start aligns to: the loop, or the bar where that is longer; the bar; a whole unit; nothing.
enum class Sync { Bar, Beat, Sixteenth, Off };

// The part of a pattern that plays, in units.
struct Loop {
    float start = 0, end = 4;

    double length() const { return static_cast<double>(end) - start; }
    bool contains(double position) const { return position >= start && position < end; }
    double fold(double position) const;  // into the loop, by whole passes

    // As an editor drags them, 0..1 for 16 units: to whole units, and at least one apart.
    void dragStart(float value);
    void dragEnd(float value);
};

// The song's bar in quarter notes, folded into 2..7 by halving or doubling; 4 when it has no length or no end.
double barLengthOf(const kxStreamInfo& stream);
// Where the song stands in that bar, in units; a little below 0 just before a bar line.
double placeInBar(const kxStreamInfo& stream, double speed);

// Whether a pattern can go on as it is where the song wants it elsewhere: whole passes away, as when the song cycles in
// step with it.
bool isInStep(double position, double wanted, double patternLength);

class PhraseClock {
public:
    static constexpr double catchUp = 0.02;  // units by which a key may be late or early, and still be on the beat

    void update(const kxStreamInfo& stream, double speed);  // cheap enough for every block

    double speed() const { return speed_; }
    double unitsPerSample() const { return unitsPerSample_; }
    double barLength() const { return barLength_; }
    // Rounded down, but not by the noise of a position that has been added up; safe to add to for any argument.
    int framesOf(double units) const;

    // Where a pattern stands that starts now (`fresh`), or that goes on from `position` after a jump or in place of
    // another one. With `keep` the song doesn't count. Up to catchUp before the loop's start.
    double start(Sync sync, bool fresh, bool keep, double position, double loopStart, double loopLength) const;

private:
    double speed_ = 1, unitsPerSample_ = 0, samplesPerUnit_ = 0, barLength_ = 4;
    double songUnits_ = 0;
};

}  // namespace Zov::N4
