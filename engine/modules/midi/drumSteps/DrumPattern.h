// A bar of the drum sequencer: ten pads with 16 steps of three levels.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "engine/patterns/Image.h"
#include "framework/realtime.h"

namespace Zov::N4::drumSteps {

inline constexpr int padCount = 10, stepCount = 16, patternCount = 16;

// The audio thread plays it where it is edited; any mixture of two patterns is one.
struct DrumPattern {
    enum Level : std::int32_t { Silent = -1, Soft, Medium, Full };
    struct Step {
        Relaxed<std::int32_t> on = 0, level = Full;
    };
    struct Row {
        void updateActive();

        // These two only travel with the row: all pads play on the part's grid.
        Relaxed<float> stepLength = 0.25f;
        Relaxed<std::int32_t> usedSteps = stepCount;
        Relaxed<std::int32_t> active = 0;  // some step is on
        std::array<Step, stepCount> steps;
    };

    static DrumPattern factory(int index);
    // The image leaves out the steps that are off and at full level. Nothing when it is cut short.
    static std::optional<DrumPattern> read(ImageView image);
    Image image() const;

    Relaxed<float> length = 4.0f;  // quarter notes, 4..16: the steps take the first four
    std::array<Row, padCount> rows;
};

}  // namespace Zov::N4::drumSteps
