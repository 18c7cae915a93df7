#include "engine/modules/midi/drumSteps/DrumPattern.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4::drumSteps {
namespace {

// Kick, snare, rim, clap, closed hi-hat; open hi-hat, high tom, low tom, ride, crash. 1 to 3 are the levels.
// clang-format off
constexpr char factoryPatterns[patternCount][padCount][stepCount + 1] = {
    {"3...3...3...3...", "....2.......2...", ".......33.......", "....3.......3...", "3122312132233121",
     "................", "..............1.", "................", "................", "............3..."},
    {"3...3...3...3...", "....2....1..2...", "....32.33.......", "....3.......3...", "3122312132233121",
     "................", "..............1.", "..1.............", "................", "............3..."},
    {"3...3...3..33...", "....2.......22..", ".......33.......", "....3.......3...", "312.312132233121",
     "..3.............", "..............1.", "................", "................", "............3..."},
    {"3...3...3...33..", "....2.......3...", "3233.3.33.......", "....3.......3...", "312.312132233121",
     "..3....3........", "..............1.", "..........1.....", "................", "............3..."},
    {"3...3...3...3...", "....2.......2...", ".......33.......", "....3.......3...", "3..2...3..3..3.1",
     "................", "..............1.", "................", "3...............", "................"},
    {"3...3...3...3...", "....2.......2...", "....32.33.......", "....3....1..3...", "3..3..3..3....22",
     "................", "..............1.", "..1.............", "................", "................"},
    {"3...3..13..23...", "....2.......2...", ".......33.......", "....3.......32..", "3.2..3..1..2.3..",
     "................", "..............1.", "................", "3...............", "................"},
    {"3...3...3...3...", "....2.......2...", "3233.3.33.......", "....3.......1..2", "3..3.1..3..3..21",
     "..3....3........", "..............1.", "..........1.....", "3...............", "............2..."},
    {"3..3.....23.....", "....2....2......", ".......33.......", "....3.......3...", "...13..23..12...",
     "................", "..............1.", "................", "................", "................"},
    {"3.......3..3....", "....2.......2...", "....32.23.......", "....3....1..3...", "3.....3..3......",
     "................", "................", "..3.............", "................", "................"},
    {"3..........23...", "....2.......2...", "................", "....3.......32..", "3.2......13..3..",
     "..3.............", "..............1.", "................", "3...............", "................"},
    {"3.........3.....", "....2.......2...", "3232.3.33.......", "....3.......3...", "3....1..3......1",
     ".......1........", "..............1.", "..........1.....", "................", "................"},
    {"3.3..3...33.....", "....2..2..2.....", ".123.1233.3.....", "....3..2........", "31223121323.....",
     "................", "..............1.", "..............1.", "................", "................"},
    {"3.........2.3...", "............3...", "3122.3.33.......", "............3...", "3.2.3.2.32233121",
     "................", "..............1.", "..........1.....", "................", "............3..."},
    {"3...3.2.3..3..3.", "....2.2..1..3..1", ".......33.3..3..", "....3.......3...", "3..2.3.3..3..3.1",
     "................", "..............1.", "................", "3...............", "................"},
    {"3..3.....2.3....", "............2...", "................", "..........3.3123", ".......13.2.2.23",
     "................", "..............1.", "................", "................", "............3..."},
};
// clang-format on

struct ImageHead {
    float length;
    std::int32_t reserved;
};
struct RowHead {
    float stepLength;
    std::int32_t usedSteps, active;
};
// Before each eight of them stands a byte with a bit for those that are there.
struct StepImage {
    std::int32_t on = 0, level = DrumPattern::Full;
    bool operator==(const StepImage&) const = default;
};

}  // namespace

void DrumPattern::Row::updateActive() {
    active = std::ranges::any_of(steps, [](const Step& step) { return step.on != 0; });
}

DrumPattern DrumPattern::factory(int index) {
    DrumPattern pattern;
    for (int pad = 0; pad < padCount; ++pad) {
        for (int step = 0; step < stepCount; ++step)
            if (const char digit = factoryPatterns[index][pad][step]; digit != '.')
                pattern.rows[pad].steps[step] = {1, digit - '1'};
        pattern.rows[pad].updateActive();
    }
    return pattern;
}

std::optional<DrumPattern> DrumPattern::read(ImageView image) {
    DrumPattern pattern;
    ImageHead head;
    if (!takeFrom(image, head)) return {};
    if (head.length >= 4 && head.length <= 16) pattern.length = head.length;
    for (Row& row : pattern.rows) {
        RowHead rowHead;
        if (!takeFrom(image, rowHead)) return {};
        if (std::isfinite(rowHead.stepLength)) row.stepLength = rowHead.stepLength;
        row.usedSteps = std::clamp(rowHead.usedSteps, 0, stepCount);
        row.active = rowHead.active != 0;
        std::uint8_t present = 0;
        for (int i = 0; i < stepCount; ++i) {
            StepImage step;
            if (i % 8 == 0 && !takeFrom(image, present)) return {};
            if ((present >> i % 8 & 1) && !takeFrom(image, step)) return {};
            if (step.on & 1) row.steps[i] = {1, std::clamp<std::int32_t>(step.level, Silent, Full)};
        }
    }
    return pattern;
}

Image DrumPattern::image() const {
    Image image;
    appendTo(image, ImageHead{length, 0});
    for (const Row& row : rows) {
        appendTo(image, RowHead{row.stepLength, row.usedSteps, row.active});
        std::size_t presentAt = 0;
        for (int i = 0; i < stepCount; ++i) {
            if (i % 8 == 0) {
                presentAt = image.size();
                image.emplace_back();
            }
            const StepImage step{row.steps[i].on, row.steps[i].level};
            if (step == StepImage{}) continue;
            image[presentAt] |= std::byte{1} << i % 8;
            appendTo(image, step);
        }
    }
    return image;
}

}  // namespace Zov::N4::drumSteps
