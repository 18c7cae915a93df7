#include "engine/modules/motion/rhythm/GatePattern.h"

#include <algorithm>
#include <vector>

namespace Zov::N4 {
namespace {

constexpr std::uint8_t middle = 75;

// Each row of values repeats until the steps are filled.
struct Recipe {
    using Row = std::vector<std::uint8_t>;
    const char* name;
    int steps = 16;
    Row gate = {middle}, cutoff = {middle}, damping = {middle}, volume = {middle}, pan = {middle};
};

// clang-format off
const Recipe recipes[GatePattern::factoryCount] = {
    {.name = "Straight"},
    {.name = "Pulse", .volume = {96, 75, 48, 40, 104, 75, 56, 32, 104, 75, 48, 40, 104, 75, 48, 40}},
    {.name = "Pumper", .gate = {150}, .cutoff = {45, 65, 85, 100}, .volume = {12, 48, 72, 88}},
    {.name = "Marching", .gate = {130, 0, 56, 56}, .volume = {96, 0, 64, 72}},
    {.name = "Fader", .volume = {96, 90, 84, 78, 72, 66, 60, 54, 48, 42, 36, 30, 24, 18, 12, 6}},
    {.name = "Offbeats", .volume = {0, 75}},
    {.name = "Off+Pan", .volume = {0, 75}, .pan = {75, 0, 75, 150}},
    {.name = "L/R Pan", .pan = {0, 150}},
    {.name = "LL/RR Pan", .steps = 4, .pan = {0, 0, 150, 150}},
    {.name = "Slow Pan", .pan = {75, 104, 128, 144, 150, 144, 128, 104, 75, 46, 22, 6, 0, 6, 22, 46}},
    {.name = "Rand Pan", .pan = {75, 12, 131, 48, 150, 96, 0, 118, 30, 142, 62, 8, 108, 40, 150, 20}},
    {.name = "Shorter", .gate = {150, 112, 75, 0, 150, 120, 75, 0, 150, 120, 75, 0, 150, 112, 75, 0}},
    {.name = "Longer", .gate = {0, 40, 104, 150, 0, 64, 104, 150, 0, 56, 104, 150, 0, 48, 104, 150}},
    {.name = "Reverse", .gate = {150, 150, 150, 150, 150, 150, 150, 90}, .cutoff = {40, 50, 60, 70, 80, 90, 100, 110}, .volume = {6, 12, 20, 30, 42, 58, 76, 96}},
    {.name = "Random", .steps = 28, .gate = {110, 30, 75, 140, 50}, .cutoff = {90, 55, 110, 70, 45, 100, 80}, .volume = {90, 45, 75, 0, 80, 60, 96, 30, 70, 0, 84}, .pan = {75, 30, 120}},
    {.name = "Keyed 1", .steps = 8, .gate = {150, 75, 75, 150, 75, 75, 75, 75}, .volume = {88, 75, 0, 88, 75, 0, 75, 0}},
    {.name = "Keyed 2", .gate = {60, 60, 150, 100}, .volume = {80, 80, 80, 80, 0, 80, 80, 0, 80, 0, 80, 80, 80, 0, 80, 80}},
    {.name = "Half Time", .gate = {150, 0}, .volume = {75, 75, 75, 75, 75, 75, 0, 0}},
    {.name = "12-Step", .steps = 12, .gate = {110, 50, 50}, .cutoff = {100, 60, 70, 85, 60, 70, 90, 60, 70, 80, 65, 90}, .volume = {92, 56, 64}},
    {.name = "Ducked", .gate = {150}, .volume = {0, 60, 75, 75}},
    {.name = "Trance 1", .cutoff = {95, 75, 80, 80}, .volume = {88, 0, 75, 75}},
    {.name = "Trance 2", .gate = {110, 60, 60, 110, 60, 60, 110, 60}, .cutoff = {105, 65, 65, 100, 65, 65, 95, 70}, .volume = {90, 48, 48, 90, 48, 48, 90, 56}},
    {.name = "Trance 3", .gate = {150, 60, 70, 70}, .volume = {80, 80, 0, 80, 80, 80, 0, 80, 0, 80, 80, 0, 80, 80, 80, 0}},
    {.name = "Trance 4", .cutoff = {45, 50, 55, 60, 65, 70, 75, 80, 85, 90, 95, 100, 105, 110, 115, 120}, .damping = {45}, .volume = {75, 75, 75, 0}},
    {.name = "Trance 5", .gate = {50, 50, 120}, .cutoff = {70, 80, 105}, .volume = {75, 60, 88}, .pan = {40, 110, 75}},
    {.name = "Trance 6", .gate = {40, 40, 150, 70}, .cutoff = {60, 70, 105, 90}, .volume = {0, 56, 88, 72, 0, 56, 88, 72, 0, 56, 88, 72, 64, 72, 88, 0}, .pan = {75, 20, 75, 75, 75, 130, 75, 75}},
    {.name = "Tech 1", .gate = {30}, .cutoff = {55, 55, 100, 55, 55, 90, 55, 110}, .damping = {30}},
    {.name = "Tech 2", .gate = {20, 20, 90, 20}, .cutoff = {50, 65, 95, 60}, .damping = {40}, .volume = {0, 64, 88, 48, 0, 0, 88, 64}},
    {.name = "Tech 3", .gate = {45}, .cutoff = {100, 50, 60, 85, 45}, .damping = {20, 75, 75, 30, 75}, .volume = {80, 64, 0, 80, 64, 0, 80, 0}},
    {.name = "Tech 4", .gate = {15, 15, 15, 130}, .cutoff = {110, 95, 80, 55}, .damping = {35}, .pan = {20, 130, 45, 75, 130, 20, 105, 75}},
    {.name = "Tech 5", .gate = {100, 20, 20}, .cutoff = {120, 112, 104, 96, 88, 80, 72, 64, 56, 48, 56, 64, 72, 80, 96, 112}, .damping = {20}, .volume = {70, 50, 0}},
    {.name = "Tech 6", .gate = {10, 60, 10, 10, 140, 10, 35}, .cutoff = {60, 115, 45, 90}, .damping = {15, 60}, .volume = {88, 60, 72, 0, 72, 80, 0, 72, 88, 0, 72, 60, 0, 80, 72, 48}, .pan = {75, 0, 75, 150, 75}},
};
// clang-format on

std::string joinedNames() {
    std::string names;
    for (const Recipe& recipe : recipes) names += std::string("|") + recipe.name;
    return names.substr(1);
}

}  // namespace

const kxParameterTypeString GatePattern::factoryNames(joinedNames().c_str());

void GatePattern::clear() {
    bytes_[0] = 16;
    std::fill(bytes_.begin() + 1, bytes_.end(), middle);
}

void GatePattern::loadFactory(int number) {
    const Recipe& recipe = recipes[number];
    clear();
    setStepCount(recipe.steps);
    auto byte = bytes_.begin() + 1;
    for (int step = 0; step < recipe.steps; ++step)
        for (const Recipe::Row* row : {&recipe.gate, &recipe.cutoff, &recipe.damping, &recipe.volume, &recipe.pan})
            *byte++ = (*row)[step % row->size()];
}

bool GatePattern::read(std::span<const char> bytes) {
    if (bytes.empty() || bytes.size() > bytes_.size() || bytes[0] < 1 || bytes[0] > mostSteps) return false;
    std::ranges::transform(bytes, bytes_.begin(), [](char byte) { return static_cast<std::uint8_t>(byte); });
    return true;
}

int GatePattern::stepCount() const {
    return std::clamp<int>(bytes_[0], 1, mostSteps);
}

void GatePattern::setStepCount(int count) {
    bytes_[0] = static_cast<std::uint8_t>(std::clamp(count, 1, mostSteps));
}

GatePattern::Step GatePattern::step(int index) const {
    const auto value = [&](int field) {
        return static_cast<float>(std::min<int>(bytes_[1 + index * stepSize + field], int{largest})) / largest;
    };
    return {value(0), value(1), value(2), value(3), value(4)};
}

}  // namespace Zov::N4
