// What the pointer does in the step sequencer's widget, which only passes on where it is. Editing side.
#pragma once

#include <memory>

#include "engine/modules/midi/stepLanes/stepDisplay.h"

namespace Zov::N4::stepLanes {

struct PointerCommand {
    enum Code : std::int32_t {
        Release,
        DragLoop,
        DragValue,
        Press,
        ClearLane = 10,  // these four: of the row at y
        CopyLane,
        PasteLane,
        RestoreLane,
        ClearPattern,
        CopyPattern,
        PastePattern,
        RestorePattern,
        AnswerMenu,  // x is its type, y the entry
    };

    std::int32_t code, x, y;
};

class StepEditor {
public:
    enum Menu : std::int32_t { LengthMenu, OffsetMenu, ChordMenu, RateMenu };

    // Changes the pattern or the view. `stored` is what "restore" returns to. Answers whether to draw anew.
    bool edit(PointerCommand command, StepPattern& pattern, const StepPattern& stored, StepView& view);
    const TextList* menu() const { return menu_.get(); }  // from the press that opened it to the next

    // Frames for which a drag of the loop waits after it has turned the page. The audio thread counts them down.
    Relaxed<int> pageLock = 0;

private:
    enum Target { LoopStart = -1, LoopEnd = -2, Nothing = -3 };  // or a step

    bool press(int x, int y, StepPattern& pattern, StepView& view);
    void pressInGrid(int x, int down, const StepLane& lane, int firstStep);
    void openMenu(Menu type);
    void answerMenu(int type, int entry, StepLane& lane) const;
    void dragLoop(int x, StepLane& lane, StepView& view) const;
    void dragValue(int y, StepLane& lane);

    // The last press.
    int row_ = 0, pressY_ = 0, target_ = Nothing;
    bool togglesStep_ = false;
    bool isDragged_ = false;  // far enough to be no click
    StepRecord pressed_;
    std::unique_ptr<TextList> menu_;

    StepLane laneClipboard_;
    StepPattern patternClipboard_;
};

}  // namespace Zov::N4::stepLanes
