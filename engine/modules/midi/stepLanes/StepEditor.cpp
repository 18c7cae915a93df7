#include "engine/modules/midi/stepLanes/StepEditor.h"

#include <algorithm>
#include <cstdlib>
#include <string>

namespace Zov::N4::stepLanes {
namespace {

bool isBetween(int value, int low, int high) {
    return value > low && value < high;
}

bool isInRows(int y) {
    return y >= 0 && y < shownRows * rowHeight;
}

}  // namespace

bool StepEditor::edit(PointerCommand command, StepPattern& pattern, const StepPattern& stored, StepView& view) {
    const int x = std::clamp(command.x, -100000, 100000), y = std::clamp(command.y, -100000, 100000);
    const bool isOfRow = command.code >= PointerCommand::ClearLane && command.code <= PointerCommand::RestoreLane;
    if (isOfRow && !isInRows(y)) return false;
    const int index = view.firstLane + (isOfRow ? y / rowHeight : row_);
    StepLane& lane = pattern.lanes[index];
    switch (command.code) {
        case PointerCommand::Release:
            pageLock = 0;
            if (!togglesStep_ || isDragged_) break;
            lane.steps[target_].on ^= 1;
            lane.active = std::ranges::any_of(lane.steps, &StepRecord::on);
            break;
        case PointerCommand::DragLoop: dragLoop(x, lane, view); break;
        case PointerCommand::DragValue: dragValue(y, lane); break;
        case PointerCommand::Press: return press(x, y, pattern, view);
        case PointerCommand::ClearLane: lane.steps.fill({}); break;
        case PointerCommand::CopyLane: laneClipboard_ = lane; return false;
        case PointerCommand::PasteLane: lane = laneClipboard_; break;
        case PointerCommand::RestoreLane: lane = stored.lanes[index]; break;
        case PointerCommand::ClearPattern:
            for (StepLane& cleared : pattern.lanes) {
                cleared.active = 0;
                cleared.steps.fill({});
            }
            break;
        case PointerCommand::CopyPattern: patternClipboard_ = pattern; return false;
        case PointerCommand::PastePattern: pattern = patternClipboard_; break;
        case PointerCommand::RestorePattern: pattern = stored; break;
        case PointerCommand::AnswerMenu: answerMenu(x, y, lane); break;
        default: return false;
    }
    return true;
}

bool StepEditor::press(int x, int y, StepPattern& pattern, StepView& view) {
    menu_.reset();
    target_ = Nothing;
    togglesStep_ = isDragged_ = false;
    if (!isInRows(y)) return false;
    pressY_ = y;
    row_ = y / rowHeight;
    StepLane& lane = pattern.lanes[view.firstLane + row_];
    const int down = y % rowHeight;

    if (x >= 423 && x <= 449) {  // the lane's header
        if (isBetween(down, 0, 18)) openMenu(RateMenu);
        if (!isBetween(down, 18, 27)) return false;
        lane.pingPong ^= 1;
        return true;
    }
    if (x >= 455 && x <= 467) {  // the scroll strip: the view moves just far enough to show that lane
        const int wanted = 2 * y / rowHeight, before = view.firstLane;
        view.firstLane = std::clamp(before, wanted - (shownRows - 1), wanted);
        return view.firstLane != before;
    }
    pressInGrid(x, down, lane, view.firstStep);
    return false;
}

void StepEditor::pressInGrid(int x, int down, const StepLane& lane, int firstStep) {
    if (isBetween(down, 2, 11)) {
        const int start = columnWidth * (lane.loopStart - firstStep), end = columnWidth * (lane.loopEnd - firstStep);
        target_ = isBetween(x, start - 3, start + 7) ? LoopStart : isBetween(x, end - 7, end + 2) ? LoopEnd : Nothing;
    }
    if (target_ != Nothing || x < 0 || x >= shownColumns * columnWidth) return;

    const bool hasNotes = lane.type == StepLane::Notes;
    togglesStep_ = hasNotes ? isBetween(down, 20, 35) : down > 7;
    if (hasNotes && isBetween(down, 5, 18)) openMenu(LengthMenu);
    if (hasNotes && isBetween(down, 35, 41)) openMenu(OffsetMenu);
    if (hasNotes && isBetween(down, 42, 50)) openMenu(ChordMenu);
    if (!togglesStep_ && !menu_) return;
    target_ = firstStep + x / columnWidth;
    pressed_ = lane.steps[target_];
}

void StepEditor::openMenu(Menu type) {
    menu_ = std::make_unique<TextList>();
    menu_->menuType = type;
    const auto addNames = [this](const auto& list) {
        for (const auto& entry : list) menu_->add(entry.name);
    };
    switch (type) {
        case LengthMenu: return addNames(noteLengths);
        case ChordMenu: return addNames(voicings);
        case RateMenu: return addNames(stepRates);
        case OffsetMenu:
            for (int offset = furthestOffset; offset >= -furthestOffset; --offset)
                menu_->add(std::string(offset > 0 ? "+" : "").append(std::to_string(offset)));
    }
}

void StepEditor::answerMenu(int type, int entry, StepLane& lane) const {
    if (!menu_ || type != menu_->menuType || entry < 0 || entry >= menu_->count()) return;
    if (type == RateMenu) lane.rate = entry;
    if (type == LengthMenu) lane.steps[target_].length = entry;
    if (type == OffsetMenu) lane.steps[target_].offset = furthestOffset - entry;
    if (type == ChordMenu) lane.steps[target_].chord = entry;
}

void StepEditor::dragLoop(int x, StepLane& lane, StepView& view) const {
    if ((target_ != LoopStart && target_ != LoopEnd) || pageLock > 0) return;
    const int line = (x + columnWidth / 2) / columnWidth + view.firstStep;
    if (target_ == LoopStart)
        lane.loopStart = std::clamp(line, 0, lane.loopEnd - 1);
    else
        lane.loopEnd = std::clamp(line, lane.loopStart + 1, stepCount);
    view.firstStep = (target_ == LoopStart ? lane.loopStart : lane.loopEnd - 1) / shownColumns * shownColumns;
}

void StepEditor::dragValue(int y, StepLane& lane) {
    if (!togglesStep_ || !lane.active || !lane.steps[target_].on) return;
    isDragged_ |= std::abs(y - pressY_) > 1;
    StepRecord& step = lane.steps[target_];
    if (lane.type == StepLane::Automation)
        step.value = std::clamp(pressed_.value - 0.02f * static_cast<float>(y - pressY_), -1.0f, 1.0f);
    else
        step.velocity = std::clamp(pressed_.velocity - (y - pressY_) / 2, 1, 127);
}

}  // namespace Zov::N4::stepLanes
