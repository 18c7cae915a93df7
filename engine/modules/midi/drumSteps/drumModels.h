// The drum sequencer as an editor sees it. Both models read the part's patterns whenever they are asked.
#pragma once

#include <functional>

#include "engine/modules/midi/drumSteps/DrumStepPlayer.h"
#include "engine/patterns/patternModels.h"

namespace Zov::N4::drumSteps {

// A lane for each pad. A cell's flag is its step's switch, its one value the level in thirds.
class SimpleDrumSeqPatternModel final : public AbstractPatternDataModel {
public:
    SimpleDrumSeqPatternModel(DrumStepPlayer& part, std::function<void()> edited)
        : part_(part), edited_(std::move(edited)) {}

    void contentChanged() override {}
    void positionChanged() override {}

    int laneCount() override { return padCount; }
    LaneInfo laneInfo(int lane) override;
    int cellCount(int) override { return part_.stepsPerBar(); }
    PatternCell cell(int lane, int index) override;
    PatternCell playheadCell(int lane) override;
    int currentPattern() override { return part_.currentPattern(); }

    int setCellValue(int lane, int index, int type, float value) override;
    bool setCellFlag(int lane, int index, int kind, bool on) override;  // kind 1 switches on, or else over

private:
    DrumPattern::Row* rowWith(int lane, int step);  // null when there is no such cell
    float stepLength() const { return 4 / static_cast<float>(part_.stepsPerBar()); }

    DrumStepPlayer& part_;
    std::function<void()> edited_;
};

class SimpleDrumSeqMultiPatternModel final : public AbstractMultiPatternModel {
public:
    SimpleDrumSeqMultiPatternModel(DrumStepPlayer& part, std::function<void()> edited)
        : part_(part), edited_(std::move(edited)) {}

    std::vector<int> activePatterns() override;
    int currentPattern() override { return part_.currentPattern(); }
    std::string patternName(int index) override;
    void selectPattern(int index, int modifier) override;  // with bit 0 it joins or leaves the chain
    void copyPattern(int index) override;
    void pastePattern(int index) override { replace(index, clipboard_); }
    void clearPattern(int index) override;

private:
    void replace(int index, const DrumPattern& pattern);

    DrumStepPlayer& part_;
    std::function<void()> edited_;
    DrumPattern clipboard_;
};

inline constexpr int selectionChangedKey = fourCharCode("ptch");

}  // namespace Zov::N4::drumSteps
