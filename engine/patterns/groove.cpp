#include "engine/patterns/groove.h"

#include <cmath>

namespace Zov::N4 {

double foldInto(double position, double period) {
    if (position >= 0 && position < period) return position;
    const double rest = std::fmod(position, period), folded = rest < 0 ? rest + period : rest;
    return folded < period ? folded : 0;  // rounded up, or not a number
}

double wrapPosition(double position, double period) {
    if (!(period > 0)) return 0;
    return (period - std::abs(foldInto(position, 2 * period) - period)) / 3;
}

double grooveOffset(GrooveMode mode, double position, double barLength, const Relaxed<float>* master) {
    switch (mode) {
        case GrooveMode::Master: return master ? tableOffset(master, position, barLength) : 0;
        case GrooveMode::Swing32: return wrapPosition(position, 0.125);
        case GrooveMode::Swing16: return wrapPosition(position, 0.25);
        case GrooveMode::Swing8: return wrapPosition(position, 0.5);
        case GrooveMode::Swing4: return wrapPosition(position, 1);
        case GrooveMode::LaidBack: return 0.2 * tableOffset(halfBarGroove.data(), position, barLength);
        case GrooveMode::Ahead: return 0.2 * tableOffset(wholeBarGroove.data(), position, barLength);
        case GrooveMode::Random: return 0.05;
    }
    return 0;
}

double quantizeOffset(double position, double grid) {
    if (!(grid >= 0.1)) return 0;
    const double passed = foldInto(position, grid);
    return passed <= grid - passed ? -passed : grid - passed;
}

double onGrid(double position, double grid) {
    return std::floor(position / grid + 0.5) * grid;
}

}  // namespace Zov::N4
