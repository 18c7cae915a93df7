#include "engine/patterns/PhraseClock.h"

#include <algorithm>
#include <cmath>

#include "engine/dsp/songPhase.h"
#include "engine/patterns/groove.h"

namespace Zov::N4 {
namespace {

float wholeUnits(float value) {
    return value > 0 ? std::floor(16 * std::min(value, 1.0f) + 0.5f) : 0;
}

}  // namespace

double Loop::fold(double position) const {
    return start + foldInto(position - start, length());
}

void Loop::dragStart(float value) {
    start = std::max(std::min(wholeUnits(value), end - 1), 0.0f);
}

void Loop::dragEnd(float value) {
    end = std::min(std::max(wholeUnits(value), start + 1), 16.0f);
}

double barLengthOf(const kxStreamInfo& stream) {
    double bar = stream.quarterNotesPerBar();
    if (!(bar > 0) || std::isinf(bar)) return 4;
    while (bar > 7) bar /= 2;
    while (bar < 2) bar *= 2;
    return bar;
}

double placeInBar(const kxStreamInfo& stream, double speed) {
    return foldInto(songTime(stream) * speed + PhraseClock::catchUp, barLengthOf(stream)) - PhraseClock::catchUp;
}

bool isInStep(double position, double wanted, double patternLength) {
    return std::abs(std::remainder(wanted - position, patternLength)) < 0.001;
}

void PhraseClock::update(const kxStreamInfo& stream, double speed) {
    speed_ = speed;
    unitsPerSample_ = stream.quarterNotesPerSample() * speed;
    samplesPerUnit_ = 1 / unitsPerSample_;
    barLength_ = barLengthOf(stream);
    songUnits_ = songTime(stream) * speed;
}

int PhraseClock::framesOf(double units) const {
    constexpr double limit = 1 << 29;
    const double frames = std::floor(units * samplesPerUnit_ + 0.01);
    return static_cast<int>(frames < limit ? std::max(frames, -limit) : limit);
}

double PhraseClock::start(Sync sync, bool fresh, bool keep, double position, double loopStart,
                          double loopLength) const {
    if (keep || sync == Sync::Off) return fresh ? loopStart : position;
    const bool byLoop = sync == Sync::Bar && loopLength >= barLength_ && loopLength <= 16;
    const double period = sync == Sync::Sixteenth ? 1 : byLoop ? loopLength : barLength_;
    const double passed = foldInto(songUnits_, period);
    if (fresh || sync == Sync::Bar) return loopStart + (passed > period - catchUp ? passed - period : passed);

    // It stays in its bar or unit. One that is with the song already stays where it is, also right on a line.
    const double nearest = loopStart + passed + period * std::round((position - loopStart - passed) / period);
    if (std::abs(nearest - position) < catchUp) return nearest;
    return loopStart + passed + period * std::floor((position - loopStart) / period);
}

}  // namespace Zov::N4
