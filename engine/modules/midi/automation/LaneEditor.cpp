#include "engine/modules/midi/automation/LaneEditor.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4::automation {
namespace {

using Command = LaneCommand;

bool isCell(std::int64_t lane, std::int64_t step) {
    return lane >= 0 && lane < laneCount && step >= 0 && step < stepCount;
}

// In the order of lanes, then of steps.
template <typename Cells, typename Visit>
void forEachCell(const Cells& cells, Visit visit) {
    for (int lane = 0; lane < laneCount; ++lane)
        for (int step = 0; step < stepCount; ++step)
            if (cells[lane][step]) visit(lane, step);
}

// The top lane and the left step.
template <typename Cells>
std::optional<std::pair<int, int>> cornerOf(const Cells& cells) {
    std::optional<std::pair<int, int>> corner;
    forEachCell(cells, [&](int lane, int step) {
        corner = corner ? std::pair(corner->first, std::min(corner->second, step)) : std::pair(lane, step);
    });
    return corner;
}

float limited(float value) {
    return std::clamp(value, -100.0f, 100.0f);
}

float dragged(float from, int pixels, bool isFine) {
    return limited(from - static_cast<float>(pixels) * (isFine ? 0.43f : 1.93f));
}

int signedByte(int value) {
    const int byte = value & 0xFF;
    return byte < 128 ? byte : 128 - byte;
}

}  // namespace

LaneDisplay displayOf(const LaneRecord& lane) {
    LaneDisplay display{lane.active,
                        lane.loopStart,
                        lane.loopEnd,
                        lane.speedIndex,
                        lane.has(LaneRecord::PingPong),
                        lane.glide,
                        lane.has(LaneRecord::FollowsHostLoop),
                        0,
                        {},
                        {}};
    for (int step = 0; step < stepCount; ++step) {
        LaneDisplay::Step& shown = display.steps[step];
        shown.on = lane.points[step].on;
        shown.value = static_cast<std::int32_t>(lane.points[step].value);
        if (step < lane.loopStart || step >= lane.loopEnd) continue;
        display.pointsInLoop += shown.on;
        if (const auto next = lane.nextPoint({step})) {
            shown.stepsToNext = next->distance;
            shown.nextValue = static_cast<std::int32_t>(lane.points[next->step].value);
        }
    }
    return display;
}

void LaneEditor::load(const LanePattern& pattern) {
    pattern_ = loaded_ = pattern;
    undo_.clear();
    dragOrigin_.reset();
    shiftOrigin_.reset();
}

bool LaneEditor::step(bool redo) {
    const Image* const image = redo ? undo_.redo() : undo_.undo();
    if (!image) return false;
    pattern_ = LanePattern::read(*image).value_or(pattern_);
    selection_ = {};
    return true;
}

unsigned LaneEditor::execute(const LaneCommand& command, std::int64_t lane) {
    const int code = command.code;
    if (code >= Command::SelectFirstLane && code < Command::Lift) {
        selection_[code - Command::SelectFirstLane].set();
        return Selection;
    }
    switch (code) {
        case Command::BeginGesture:
            ++gesture_;
            lastTurnedOn_ = -1;
            return 0;
        case Command::SelectRectangle:
            select(command.step, lane, command.value & 0xFF, command.value / 256);
            return Selection;
        case Command::SelectAll: select(0, 0, stepCount, laneCount); return Selection;
        case Command::SelectNothing: selection_ = {}; return Selection;
        case Command::TidySelection: return Selection;
        case Command::BeginShift: shiftOrigin_ = {pattern_, selection_}; return 0;
        case Command::Lift: lifted_ = {pattern_, selection_}; return 0;
    }

    const LanePattern before = pattern_;
    unsigned outcome = editSelected(command);
    if (!outcome && isCell(lane, 0)) outcome = editLane(command, static_cast<int>(lane));
    if (!outcome && isCell(lane, command.step)) outcome = editPoint(command, static_cast<int>(lane));
    if (outcome & Pattern) {
        pattern_.updateActivity();
        undo_.beforeEdit(before.image());
        undo_.push(pattern_.image(), gesture_);
    }
    return outcome;
}

unsigned LaneEditor::editLane(const LaneCommand& command, int lane) {
    LaneRecord& record = pattern_.lanes[lane];
    switch (command.code) {
        case Command::TogglePingPong: record.flags ^= LaneRecord::PingPong; return Pattern;
        case Command::ToggleHostLoop: record.flags ^= LaneRecord::FollowsHostLoop; return Pattern;
        case Command::ToggleGlide: record.glide = !record.glide; return Pattern;
        case Command::SetLoopStart: record.loopStart = std::clamp(command.step, 0, record.loopEnd - 1); return Pattern;
        case Command::SetLoopEnd:
            record.loopEnd = std::clamp(command.step, record.loopStart + 1, stepCount);
            return Pattern;
        case Command::SetSpeed:
            if (command.value < 0 || command.value >= std::ssize(stepLengths)) return 0;
            record.speedIndex = command.value;
            return Pattern;
        default: return 0;
    }
}

unsigned LaneEditor::editPoint(const LaneCommand& command, int lane) {
    LanePoint& point = pattern_.lanes[lane].points[command.step];
    switch (command.code) {
        case Command::Click:
            if (command.modifier1 != 0 && point.on) point.value = 0;
            if (command.modifier1 == 0 && command.step != lastTurnedOn_) point.on = 0;
            return Pattern;
        case Command::TurnOn:
            if (!point.on) lastTurnedOn_ = command.step;
            point.on = 1;
            return Pattern;
        case Command::TurnOff: point.on = 0; return Pattern;
        case Command::SetPoint: point = {1, limited(static_cast<float>(command.value))}; return Pattern;
        case Command::DragValues:
            point.value = command.modifier1 != 0 ? 0 : dragged(draggedValue_, command.value, command.modifier3 != 0);
            return Pattern;
        case Command::BeginDrag: {
            ++gesture_;
            const bool takesLane = !selection_[lane][command.step] && command.modifier2 != 0;
            if (takesLane) (selection_ = {})[lane].set();
            dragOrigin_ = selection_[lane][command.step] ? std::optional(pattern_) : std::nullopt;
            draggedValue_ = point.value;
            return takesLane ? Selection : 0u;
        }
        default: return 0;
    }
}

unsigned LaneEditor::editSelected(const LaneCommand& command) {
    const int code = command.code;
    if (code == Command::DragValues && dragOrigin_) {
        forEachCell(selection_, [&](int lane, int step) {
            LanePoint& point = pattern_.lanes[lane].points[step];
            const float from = dragOrigin_->lanes[lane].points[step].value;
            if (point.on) point.value = command.modifier1 > 0 ? 0 : dragged(from, command.value, command.modifier3 > 0);
        });
        return Pattern;
    }
    if (code == Command::Shift && shiftOrigin_) {
        shift(command);
        return Selection | Pattern | ManyPoints;
    }

    const auto corner = cornerOf(selection_);
    if (code >= Command::Zero && code <= Command::RampDown) {
        transform(code);
    } else if (code == Command::Revert) {
        if (!corner) pattern_ = loaded_;
        copySelected({loaded_, selection_}, 0, 0);
    } else if (code == Command::Erase) {
        copySelected({{}, selection_}, 0, 0);
    } else if (code == Command::Drop) {
        if (const auto from = lifted_ ? cornerOf(lifted_->selection) : std::nullopt; from && corner)
            copySelected(*lifted_, corner->second - from->second, corner->first - from->first);
    } else {
        return 0;
    }
    ++gesture_;
    return Pattern | ManyPoints;
}

// In addition to what is selected; an empty rectangle clears the selection.
void LaneEditor::select(std::int64_t step, std::int64_t lane, int width, int height) {
    if (width <= 0 || height <= 0) selection_ = {};
    for (int row = 0; row < laneCount; ++row)
        for (int column = 0; column < stepCount; ++column)
            if (row >= lane && row < lane + height && column >= step && column < step + width)
                selection_[row].set(column);
}

void LaneEditor::copySelected(const Snapshot& from, int steps, int lanes) {
    forEachCell(from.selection, [&](int lane, int step) {
        if (isCell(lane + lanes, step + steps))
            pattern_.lanes[lane + lanes].points[step + steps] = from.pattern.lanes[lane].points[step];
    });
}

void LaneEditor::shift(const LaneCommand& command) {
    const int steps = signedByte(command.value), lanes = signedByte(command.value >> 8);
    pattern_ = shiftOrigin_->pattern;
    selection_ = {};
    forEachCell(shiftOrigin_->selection, [&](int lane, int step) {
        if (command.modifier1 == 0) pattern_.lanes[lane].points[step].on = 0;
        if (isCell(lane + lanes, step + steps)) selection_[lane + lanes].set(step + steps);
    });
    copySelected(*shiftOrigin_, steps, lanes);
}

void LaneEditor::transform(int code) {
    std::vector<float*> values;
    float sum = 0;
    forEachCell(selection_, [&](int lane, int step) {
        if (LanePoint& point = pattern_.lanes[lane].points[step]; point.on) {
            values.push_back(&point.value);
            sum += point.value;
        }
    });
    const auto count = static_cast<float>(values.size());
    for (std::size_t i = 0; i < values.size(); ++i) {
        const float average = sum / count;
        float& value = *values[i];
        switch (code) {
            case Command::Zero: value = 0; break;
            case Command::Randomize: value = 100 * noise_.bipolar(); break;
            case Command::Flatten: value = average; break;
            case Command::Expand: value = std::trunc((value - average) * 1.5f) + average; break;
            case Command::Compress: value = std::trunc((value - average) * 0.7f) + average; break;
            default:
                if (count > 1)
                    value =
                        (code == Command::RampUp ? 1.0f : -1.0f) * (200 * static_cast<float>(i) / (count - 1) - 100);
        }
        value = limited(value);
    }
}

std::vector<SelectionRect> LaneEditor::selectionRects() const {
    std::vector<SelectionRect> rects;
    forEachCell(selection_, [&](int lane, int first) {
        if (first > 0 && selection_[lane][first - 1]) return;
        int end = first;
        while (end < stepCount && selection_[lane][end]) ++end;
        const auto above = std::ranges::find_if(rects, [&](const SelectionRect& rect) {
            return rect.firstStep == first && rect.endStep == end && rect.endLane == lane;
        });
        if (above == rects.end())
            rects.push_back({first, lane, end, lane + 1});
        else
            ++above->endLane;
    });
    return rects;
}

}  // namespace Zov::N4::automation
