// The editing side of the slice sequencer: its twelve variations, an editor's commands, randomizing.
#pragma once

#include "engine/modules/midi/slices/SlicePattern.h"
#include "engine/modules/midi/slices/shuffleSlices.h"
#include "engine/patterns/PatternEdits.h"

namespace Zov::N4::slices {

struct EditCommand {
    enum Code : std::int32_t {
        Select = 0,
        Move = 1,  // by `a` units from where it was selected, to slice `b`
        Draw = 3,  // the value `a`, with DrawFlags in `b`
        Add,       // at `a`, slice `b`
        Delete,
        AuditionEvent,
        AuditionSlice,  // `event` is its number
        Operate = 9,    // `event` is an Operation
        Mute,
        LoopStart,  // `a`: 0..1 for 16 units
        LoopEnd,
        EndDrag,
    };
    enum Operation : std::int32_t {
        Restore,
        ResetAll,
        ResetLevel = 3,
        ResetDecay,
        ResetFilter,
        ResetPitch,
        ResetPan,
        ResetReverse,
        DoubleLoop,
    };
    enum DrawFlags : std::int32_t { AllEvents = 1, Fine = 2, ToDefault = 4 };
    enum MoveFlags : std::int32_t { OffGrid = 2 };

    std::int32_t code = 0, event = 0;
    float a = 0, b = 0;
    std::int32_t flags = 0;
};

struct EditSettings {
    int slot;
    double grid;  // units
    EventValue shown;
    float defaultLevel;
};

struct RandomizeSettings {
    float depth;  // 0..1
    bool reorder, level, pitch, filter, decay, pan, reverse;
};

// What an editor draws.
struct PatternView {
    std::int32_t reserved, count, sliceCount;
    float loopEnd, loopStart;
    std::array<float, mostSlices> positions, widths;
    std::array<std::int32_t, mostSlices> slices, values, muted;  // values 0..100
};
static_assert(sizeof(PatternView) == 4180);

PatternView viewOf(const SlicePattern& pattern, EventValue shown);

class SliceEditor {
public:
    explicit SliceEditor(std::function<void(int slot)> changed) : variations(10, std::move(changed)) {}

    void execute(const EditCommand& command, const EditSettings& settings);  // all but the auditions
    void randomize(int slot, const RandomizeSettings& settings);

    int selected() const { return selected_; }
    bool isDragging() const { return isDragging_; }  // any thread

    // A change that is no step of its own.
    template <typename Change>
    void adjust(int slot, Change change) {
        SlicePattern pattern = variations[slot];
        change(pattern);
        variations.replace(slot, pattern);
    }

    PatternEdits<SlicePattern> variations;

private:
    // A drag stays with the variation that it began in.
    struct Grip {
        int slot;
        float position;
        int slice;
    };

    void move(const EditCommand& command, double grid);
    void draw(const EditCommand& command, const EditSettings& settings);
    void add(const EditCommand& command, const EditSettings& settings);
    void operate(int operation, const EditSettings& settings);

    int selected_ = 0;
    std::optional<Grip> grip_;
    Relaxed<bool> isDragging_ = false;
    int drawnSlot_ = 0;
    float lastDrawn_ = 0;
    Recipe recipe_;
    Noise noise_;
};

}  // namespace Zov::N4::slices
