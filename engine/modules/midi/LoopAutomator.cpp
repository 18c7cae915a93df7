// Twelve looping lanes of steps that move parameters in time: each is a source of the patch's assignments.
#include <algorithm>

#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/automation/LaneEditor.h"
#include "engine/modules/midi/automation/LanePlayback.h"
#include "engine/patterns/patternModels.h"
#include "engine/patterns/phraseLists.h"

namespace Zov::N4::automation {
namespace {

using P = LanePlayback;

constexpr int lastFirstLane = laneCount - visibleLanes;

const kxParameterTypeString modeType{"Constnt|Key Held|Key Trig"};
const kxParameterTypeString keyType{"C-1|C#-1|D-1|D#-1|E-1|F-1|F#-1|G-1|G#-1|A-1|A#-1|B-1"};
const kxParameterTypeInt viewType{0, lastFirstLane};
const kxParameterTypeString toolType{"Smart Tool|Select Tool|Delete Tool"};

// clang-format off
const auto parameters = expandedTable(P::ParameterCount, {
    {P::Active,               "Active",                   0,    1,      "Modul Active",        &onOffType},
    {P::FirstLaneActive,      "LaneActive%",              0,    1,      "Lane % Active",       &onOffType},
    {P::Speed,                "Speed",                    0,    0.5f,   "Speed",               &phraseSpeedType},
    {P::Dummy1,               "DUMMY1",                   0,    0,      " "},
    {P::Dummy2,               "DUMMY2",                   0,    0,      " "},
    {P::FirstMode,            "LaneMode%",                0,    0,      "Lane % Run Mode",     &modeType},
    {P::FirstKey,             "LaneKey1",                 0,    0,      "Lane 1 Trigger Key",  &keyType},
    {P::FirstKey + 1,         "LaneKey2",                 0,    0.091f, "Lane 2 Trigger Key",  &keyType},
    {P::FirstKey + 2,         "LaneKey3",                 0,    0.182f, "Lane 3 Trigger Key",  &keyType},
    {P::FirstKey + 3,         "LaneKey4",                 0,    0.273f, "Lane 4 Trigger Key",  &keyType},
    {P::FirstKey + 4,         "LaneKey5",                 0,    0.364f, "Lane 5 Trigger Key",  &keyType},
    {P::FirstKey + 5,         "LaneKey6",                 0,    0.455f, "Lane 6 Trigger Key",  &keyType},
    {P::FirstKey + 6,         "LaneKey7",                 0,    0.546f, "Lane 7 Trigger Key",  &keyType},
    {P::FirstKey + 7,         "LaneKey8",                 0,    0.637f, "Lane 8 Trigger Key",  &keyType},
    {P::FirstKey + 8,         "LaneKey9",                 0,    0.728f, "Lane 9 Trigger Key",  &keyType},
    {P::FirstKey + 9,         "LaneKey10",                0,    0.819f, "Lane 10 Trigger Key", &keyType},
    {P::FirstKey + 10,        "LaneKey11",                0,    0.909f, "Lane 11 Trigger Key", &keyType},
    {P::FirstKey + 11,        "LaneKey12",                0,    1,      "Lane 12 Trigger Key", &keyType},
    {P::Pattern,              "Patt1",                    0,    0,      "Patt 1"},
    {P::FirstName,            "LaneName%",                text, 0,      "Lane Name %"},
    {P::ViewLane,             "ViewLane",                 0,    0,      "View Lane",           &viewType},
    {P::EditTool,             "EditTool",                 0,    0,      "Edit Tool",           &toolType},
    {P::ResetView,            "RESET_NONSAVEABLE_PARAMS", 0,    0,      ""},
});
// clang-format on

// Data keys beyond the table.
enum : int {
    EditorState = 57,  // accepted, not kept
    Edit,
    Display,  // a LaneDisplay for each visible lane
    SelectionRects,
    SelectionCount,
    Cursors,     // twelve int32: the steps of the visible lanes, the activity, zeros
    ToggleLane,  // int32; from 100 on all
    Ignored,
    RunningMarks,  // a byte for each lane
    UndoModel,
    EditAgain = fourCharCode("edit"),

    // Only reported.
    LanesNotice = fourCharCode("lnct"),
    DisplayNotice = fourCharCode("disp"),
    CursorsNotice = fourCharCode("crst"),
};

class LoopAutomator final : public LanePlayback {
public:
    LoopAutomator(kxDSP* owner, kxStreamInfo* stream) : LanePlayback(owner, stream) {
        setParameterTable(parameters.data(), Dummy1, ParameterCount);
        for (int lane = 0; lane < laneCount; ++lane) names_[lane] = "Param " + std::to_string(lane + 1);
    }

    void setParameter(int index, float value) override {
        LanePlayback::setParameter(index, value);
        if (index >= FirstLaneActive && index < Speed) notices_.raise(LanesChanged);
        if (index == ViewLane) notices_.raise(DisplayStale);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        LanePlayback::process(in, out, frames, flags, offset);
        if (const int rest = scrollRest_; rest > 0) scrollRest_ = rest - frames;
    }

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    void pollObserver() override;

private:
    static constexpr unsigned DisplayStale = FirstOwnNotice, ViewToTell = DisplayStale << 1;

    class LoopAutomatorPatternModel final : public NewUndoableSequencerDataModel {
    public:
        explicit LoopAutomatorPatternModel(LoopAutomator& part) : part_(part) {}
        bool canUndo() override { return part_.editor_.canUndo(); }
        bool canRedo() override { return part_.editor_.canRedo(); }
        void undo() override {
            if (part_.editor_.step(false)) part_.patternReplaced();
        }
        void redo() override {
            if (part_.editor_.step(true)) part_.patternReplaced();
        }

    private:
        LoopAutomator& part_;
    };

    void patternReplaced();
    void publishLanes();
    void edit(const LaneCommand& command);
    void showFrom(int lane) { setParameter(ViewLane, viewType.valueOfStep(lane)); }
    void toggle(int lane);

    LaneEditor editor_;
    std::array<std::string, laneCount> names_;
    LoopAutomatorPatternModel model_{*this};
    Relaxed<int> scrollRest_ = 0;  // frames until the view may scroll again
    Answers answers_;
};

void LoopAutomator::patternReplaced() {
    publish(editor_.pattern());
    requestResync();
    notices_.raise(LanesChanged);
    publishLanes();
}

void LoopAutomator::publishLanes() {
    report(kxObserver::DataChanged, CursorsNotice);
    report(kxObserver::DataChanged, DisplayNotice);
}

void LoopAutomator::edit(const LaneCommand& command) {
    if (command.step < 0) return;
    const int first = stepOf(ViewLane);
    switch (command.code) {
        case LaneCommand::ViewDown: return showFrom(first - 1);
        case LaneCommand::ViewUp: return showFrom(first + 1);
        case LaneCommand::ViewRow: return showFrom(std::clamp(command.row, 0, lastFirstLane));
        case LaneCommand::Scroll:
            if (scrollRest_ > 0) return;
            scrollRest_ = static_cast<int>(0.1f * stream_->sampleRate());
            return showFrom(command.value < 1 ? first - 1 : first + 1);
    }

    const LanePattern before = editor_.pattern();
    const unsigned outcome = editor_.execute(command, std::int64_t{first} + command.row);
    if (outcome & LaneEditor::Pattern) publish(editor_.pattern());
    for (int lane = 0; lane < laneCount && (outcome & LaneEditor::ManyPoints); ++lane) requestStart(lane);
    if ((outcome & LaneEditor::ManyPoints) ||
        !std::ranges::equal(before.lanes, editor_.pattern().lanes, {}, &LaneRecord::active, &LaneRecord::active))
        report(kxObserver::DataChanged, LanesNotice);
    if (outcome) publishLanes();
}

void LoopAutomator::toggle(int lane) {
    if (modeOf(lane) != Mode::Constant) return;
    const bool runs = isRunning(lane) && switchedOn(FirstLaneActive + lane);
    setParameter(FirstLaneActive + lane, runs ? 0 : 1);
    if (!runs) requestStart(lane);
}

bool LoopAutomator::setData(int key, const void* bytes, int length) {
    if (key >= FirstName && key < ViewLane) {
        const std::string name = textOf(bytes, length);
        if (name.size() < 62) names_[key - FirstName] = name;
        return name.size() < 62;
    }
    switch (key) {
        case Pattern: {
            const auto pattern = LanePattern::read(imageOf(bytes, length));
            if (!pattern) return false;
            editor_.load(*pattern);
            patternReplaced();
            return true;
        }
        case ResetView: notices_.raise(ViewToTell); return true;
        case EditorState: return imageOf(bytes, length).size() >= 64;
        case Edit:
        case EditAgain:
            return withValue<LaneCommand>(bytes, length, [this](const LaneCommand& command) { edit(command); });
        case ToggleLane:
            return withValue<std::int32_t>(bytes, length, [this](int wanted) {
                for (int lane = 0; lane < laneCount; ++lane)
                    if (wanted == lane || wanted >= 100) toggle(lane);
            });
        case Ignored: return true;
        case SequencerKey::StartPosition:
            return withValue<float>(bytes, length, [this](float time) { requestTime(time); });
        default: return LanePlayback::setData(key, bytes, length);
    }
}

const void* LoopAutomator::getData(int key, int& length) {
    if (key >= FirstName && key < ViewLane) return answerText(names_[key - FirstName].c_str(), length);
    const int first = stepOf(ViewLane);
    switch (key) {
        case Pattern: return answers_.copy(key, editor_.pattern(), length);
        case ResetView: return answers_.copy<std::uint8_t>(key, 1, length);  // so that a saved patch carries it
        case Display: {
            std::array<LaneDisplay, visibleLanes> display;
            for (int row = 0; row < visibleLanes; ++row) display[row] = displayOf(editor_.pattern().lanes[first + row]);
            return answers_.copy(key, display, length);
        }
        case SelectionRects: return answers_.copy(key, editor_.selectionRects(), length);
        case SelectionCount:
            return answers_.copy(key, static_cast<std::int32_t>(editor_.selectionRects().size()), length);
        case Cursors: {
            std::array<std::int32_t, 12> cursors{};
            for (int row = 0; row < visibleLanes; ++row) cursors[row] = cursorOf(first + row);
            cursors[visibleLanes] = activity_;
            return answers_.copy(key, cursors, length);
        }
        case RunningMarks: {
            std::array<std::uint8_t, laneCount> marks;
            for (int lane = 0; lane < laneCount; ++lane) marks[lane] = isRunning(lane);
            return answers_.copy(key, marks, length);
        }
        case UndoModel: length = sizeof model_; return &model_;
        case DataKey::ActivityLayout: return answers_.copy(key, std::array{0, 0, 1, 1, 2}, length);
        case DataKey::Activity: return answers_.copy<std::int32_t>(key, activity_ = std::max(activity_ - 2, 0), length);
        default: return noAnswer(length);
    }
}

void LoopAutomator::pollObserver() {
    const unsigned notices = notices_.take();
    if (notices & DisplayStale) publishLanes();
    if (notices & ViewToTell)
        for (const int index : {ViewLane, EditTool}) report(kxObserver::ParameterSet, index, getParameter(index));
    if (notices & LanesChanged) report(kxObserver::DataChanged, LanesNotice);
    if (notices & CursorsMoved) report(kxObserver::DataChanged, CursorsNotice);
    LanePlayback::pollObserver();
}

const RegisteredModule<LoopAutomator> registered("LoopAutomator", MidiModule);

}  // namespace
}  // namespace Zov::N4::automation
