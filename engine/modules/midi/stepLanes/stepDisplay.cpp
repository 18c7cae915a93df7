#include "engine/modules/midi/stepLanes/stepDisplay.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string>

namespace Zov::N4::stepLanes {
namespace {

// Every second group of four columns comes from the shaded half of the skin.
bool isShaded(int column) {
    return column % 8 >= 4;
}

// A rectangle of the skin, placed in a row of the view.
DisplayElement sprite(int left, int top, int width, int height, int x, int row, int y) {
    return {left, top, left + width, top + height, x, rowHeight * row + y};
}

DisplayElement cellSprite(int left, int top, int width, int height, int column, int x, int row, int y) {
    return sprite(left + (isShaded(column) ? 90 : 0), top, width, height, columnWidth * column + x, row, y);
}

class RowPainter {
public:
    RowPainter(std::vector<DisplayElement>& list, int row) : list_(list), row_(row) {}

    void addLoopBar(int start, int end) {  // in columns
        const auto topAt = [](int column) { return isShaded(column) ? 438 : 423; };
        if (end >= 1 && end <= shownColumns) add(100, topAt(end - 1), 4, 9, columnWidth * end - 4, 4);
        if (start >= 0 && start < shownColumns) add(0, topAt(start), 4, 9, columnWidth * start, 4);
        for (int column = std::max(start, 0); column < std::min(end, shownColumns); ++column)
            add(0, topAt(column), columnWidth, 1, columnWidth * column, 4);
    }

    void addHeader(const StepLane& lane) {
        add(29, 247 + 10 * lane.rate, 28, 11, 422, 4);
        add(29, 311 + 8 * lane.pingPong, 28, 9, 422, 17);
    }

    void addStep(const StepLane& lane, const StepRecord& step, int column) {
        column_ = column;
        const bool on = lane.active && step.on;
        if (lane.type == StepLane::Notes) return on ? addNote(step) : addToCell(0, 0, 22, 13, 2, 18);
        addToCell(0, on ? 299 : 325, 15, 26, 6, 11);
        if (!on) return;
        if (const int bar = static_cast<int>(12 * step.value); bar >= 0)
            addToCell(0, 389 - bar, 15, bar + 1, 6, 23 - bar);
        else
            addToCell(0, 390, 15, -bar, 6, 24);
        addNumberGlyphs(static_cast<int>(100 * step.value), 2, 42);
    }

private:
    void add(int left, int top, int width, int height, int x, int y) {
        list_.push_back(sprite(left, top, width, height, x, row_, y));
    }
    void addToCell(int left, int top, int width, int height, int x, int y) {
        list_.push_back(cellSprite(left, top, width, height, column_, x, row_, y));
    }
    void addSign(int number, int x, int y) { addToCell(25, number < 0 ? 66 : 61, 5, 4, x, y + 1); }
    void addDigit(int digit, int x, int y) { addToCell(25, 6 * digit, 4, 5, x, y); }

    void addNote(const StepRecord& step) {
        addToCell(57, 9 * step.length, 23, 9, 1, 8);
        addToCell(0, 13 * ((step.velocity + 6) / 7), 22, 13, 2, 18);
        addSign(step.offset, 5, 36);
        addDigit(std::abs(step.offset) / 10, 10, 36);
        addDigit(std::abs(step.offset) % 10, 15, 36);
        addToCell(33, 9 * step.chord + 2, 22, 9, 3, 44);
    }

    void addNumberGlyphs(int percent, int x, int y) {
        constexpr int digitWidths[] = {4, 4, 5, 5, 5, 4, 5, 4, 4, 4};
        addSign(percent, x, y);
        x += 4;
        for (const int place : {100, 10, 1}) {
            const int digit = std::abs(percent) / place % 10;
            addDigit(digit, x, y);
            x += digitWidths[digit];
        }
        addToCell(25, 78, 5, 5, x, y);
    }

    std::vector<DisplayElement>& list_;
    int row_, column_ = 0;
};

TextList listOf(const std::array<TextList::Entry, TextList::capacity>& names, int count) {
    TextList list;
    for (int i = 0; i < std::min(count, TextList::capacity); ++i)
        std::copy(names[i].begin(), std::find(names[i].begin(), names[i].end() - 1, '\0'), list.entries[i].begin());
    return list;
}

}  // namespace

std::vector<DisplayElement> buildDisplayList(const StepPattern& pattern, const StepView& view) {
    const int windowTop = rowHeight * view.firstLane / 2;  // the scroll strip has two lanes to a row
    const DisplayElement laneWindow = sprite(176, windowTop, 14, 1 + rowHeight * shownRows / 2, 454, 0, windowTop);
    std::vector<DisplayElement> list;
    for (int row = 0; row < shownRows; ++row) {
        const StepLane& lane = pattern.lanes[view.firstLane + row];
        RowPainter painter(list, row);
        if (lane.active) painter.addLoopBar(lane.loopStart - view.firstStep, lane.loopEnd - view.firstStep);
        painter.addHeader(lane);
        list.push_back(laneWindow);
        for (int column = 0; column < shownColumns; ++column)
            painter.addStep(lane, lane.steps[view.firstStep + column], column);
    }
    list.resize(1200);
    return list;
}

DisplayElement playheadElement(int laneType, int row, int column) {
    return laneType == StepLane::Notes ? cellSprite(0, 260, 22, 13, column, 2, row, 18)
                                       : cellSprite(0, 351, 15, 26, column, 6, row, 11);
}

int TextList::count() const {
    return static_cast<int>(std::ranges::find(entries, '\0', [](const Entry& entry) { return entry[0]; }) -
                            entries.begin());
}

void TextList::add(std::string_view text) {
    text.copy(entries.at(count()).data(), sizeof(Entry) - 1);
}

const StepTargetList& StepTargetList::builtIn() {
    static const auto list = [] {
        const struct {
            std::string device, parameter;
            int count;
        } examples[] = {{"Electric Piano", "Param ", 5}, {"Bass Synth", "Prm ", 3}, {"Drum Module", "P ", 4}};
        auto made = std::make_unique<StepTargetList>();
        for (const auto& example : examples) {
            const int device = made->deviceCount++;
            std::ranges::copy(example.device, made->deviceNames[device].begin());
            made->parameterCounts[device] = example.count;
            for (int i = 0; i < example.count; ++i)
                std::ranges::copy(example.parameter + std::to_string(i + 1), made->parameterNames[device][i].begin());
        }
        return made;
    }();
    return *list;
}

TextList deviceList(const StepTargetList& targets) {
    return listOf(targets.deviceNames, targets.deviceCount);
}

TextList parameterList(const StepTargetList& targets, int device) {
    if (device >= std::min(targets.deviceCount, TextList::capacity)) return {};
    return listOf(targets.parameterNames[device], targets.parameterCounts[device]);
}

TextList octaveList() {
    TextList list;
    for (const char* name : {"C0", "C1", "C2", "C3", "C4", "C5"}) list.add(name);
    return list;
}

}  // namespace Zov::N4::stepLanes
