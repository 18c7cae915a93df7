// What the step sequencer's widget draws: lists of rectangles to copy from its skin, and lists of texts.
#pragma once

#include <string_view>

#include "engine/modules/midi/stepLanes/StepPattern.h"

namespace Zov::N4::stepLanes {

inline constexpr int shownRows = 4, shownColumns = 16;
inline constexpr int rowHeight = 53, columnWidth = 26;  // pixels

struct StepView {
    int firstLane, firstStep;
};

struct DisplayElement {
    enum Left : std::int32_t { End = -1, Unchanged = -2 };

    std::int32_t left = End, top = 0, right = 0, bottom = 0;  // in the skin
    std::int32_t x = 0, y = 0;
};

// With the elements that are left over as its end.
std::vector<DisplayElement> buildDisplayList(const StepPattern& pattern, const StepView& view);
inline constexpr int playheadElements = 50;
DisplayElement playheadElement(int laneType, int row, int column);

// A popup menu or the list of a selector.
struct TextList {
    static constexpr int capacity = 128;
    using Entry = std::array<char, 32>;

    int count() const;
    void add(std::string_view text);  // as much of it as fits

    std::array<Entry, capacity> entries = {};  // an empty one ends it
    std::int32_t selection = 0, menuType = 0;
};
static_assert(sizeof(TextList) == 4104);

// The devices and their parameters that automation lanes can point at.
struct StepTargetList {
    static const StepTargetList& builtIn();

    std::int32_t deviceCount;
    std::array<TextList::Entry, TextList::capacity> deviceNames;
    std::array<std::int32_t, TextList::capacity> parameterCounts;
    std::array<std::array<TextList::Entry, TextList::capacity>, TextList::capacity> parameterNames;
};
static_assert(sizeof(StepTargetList) == 528900);

// The counts and names of `targets` aren't trusted.
TextList deviceList(const StepTargetList& targets);
TextList parameterList(const StepTargetList& targets, int device);
TextList octaveList();

}  // namespace Zov::N4::stepLanes
