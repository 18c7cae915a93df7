#include "engine/modules/midi/drumSteps/drumModels.h"

#include <algorithm>

namespace Zov::N4::drumSteps {
namespace {

bool isPattern(int index) {
    return index >= 0 && index < patternCount;
}

}  // namespace

DrumPattern::Row* SimpleDrumSeqPatternModel::rowWith(int lane, int step) {
    if (lane < 0 || lane >= padCount || step < 0 || step >= stepCount) return nullptr;
    return &part_.patterns[currentPattern()].rows[lane];
}

LaneInfo SimpleDrumSeqPatternModel::laneInfo(int lane) {
    const DrumPattern::Row* const row = rowWith(lane, 0);
    return {.beat = 1, .step = stepLength(), .active = row && row->active};
}

PatternCell SimpleDrumSeqPatternModel::cell(int lane, int index) {
    const DrumPattern::Row* const row = rowWith(lane, index);
    if (!row) return {};
    const DrumPattern::Step& step = row->steps[index];
    return {static_cast<float>(index) * stepLength(), stepLength(), step.on, {static_cast<float>(step.level + 1) / 3}};
}

PatternCell SimpleDrumSeqPatternModel::playheadCell(int lane) {
    if (!part_.isRunning()) return {.start = -1, .values = {0}};
    PatternCell playing = cell(lane, part_.shownStep());
    playing.values = {100};
    return playing;
}

int SimpleDrumSeqPatternModel::setCellValue(int lane, int index, int type, float value) {
    if (DrumPattern::Row* const row = rowWith(lane, index); row && type == 0) {
        row->steps[index].level = value > 0 ? static_cast<int>(3 * std::min(value, 1.0f) - 1) : DrumPattern::Silent;
        edited_();
    }
    return 1;
}

bool SimpleDrumSeqPatternModel::setCellFlag(int lane, int index, int kind, bool on) {
    DrumPattern::Row* const row = rowWith(lane, index);
    if (!row || kind != 1) return true;
    const bool wasActive = row->active;
    row->steps[index].on = on || !row->steps[index].on;
    row->updateActive();
    if (row->active && !wasActive && part_.isRunning()) {
        part_.patterns[currentPattern()].length = 4.0f;
        row->usedSteps = part_.stepsPerBar();
    }
    edited_();
    return true;
}

std::vector<int> SimpleDrumSeqMultiPatternModel::activePatterns() {
    std::vector<int> chained;
    for (int pattern = 0; pattern < patternCount && part_.isChaining(); ++pattern)
        if (part_.chain().contains(pattern)) chained.push_back(pattern);
    return chained.empty() ? std::vector{currentPattern()} : chained;
}

std::string SimpleDrumSeqMultiPatternModel::patternName(int index) {
    constexpr const char* keys[patternCount] = {"C3",  "C#3", "D3",  "D#3", "E3", "F3",  "F#3", "G3",
                                                "G#3", "A3",  "A#3", "B3",  "C4", "C#4", "D4",  "D#4"};
    return isPattern(index) ? std::to_string(index + 1) + " - " + keys[index] : "";
}

void SimpleDrumSeqMultiPatternModel::selectPattern(int index, int modifier) {
    if (isPattern(index)) part_.requestSelection((modifier & 1) && part_.isChaining() ? index + patternCount : index);
}

void SimpleDrumSeqMultiPatternModel::copyPattern(int index) {
    if (!isPattern(index)) return;
    clipboard_ = part_.patterns[index];
    patternsChanged();
    part_.report(kxObserver::DataChanged, selectionChangedKey);
}

void SimpleDrumSeqMultiPatternModel::clearPattern(int index) {
    DrumPattern empty;
    for (DrumPattern::Row& row : empty.rows) row.usedSteps = part_.stepsPerBar();
    replace(index, empty);
}

void SimpleDrumSeqMultiPatternModel::replace(int index, const DrumPattern& pattern) {
    if (!isPattern(index)) return;
    part_.patterns[index] = pattern;
    edited_();
}

}  // namespace Zov::N4::drumSteps
