// Twelve patterns of eight lanes that drift against each other, started by the keys 36 to 47 and transposed by those
// from 60 on.
#include <algorithm>
#include <cmath>

#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/stepLanes/LanePlayer.h"
#include "engine/modules/midi/stepLanes/StepEditor.h"
#include "engine/patterns/phraseLists.h"
#include "framework/keyedData.h"

namespace Zov::N4::stepLanes {
namespace {

using P = LanePlayer;

const kxParameterTypeString grooveType{"1/32 Swing|1/16 Swing|1/8 Swing|1/4 Swing|Laid Back|Ahead"};
const kxParameterTypeString pitchType{"From Input|A|A#|B|C|C#|D|D#|E|F|F#|G|G#"};
const kxParameterTypeString rootType{"From Master|A|A#|B|C|C#|D|D#|E|F|F#|G|G#"};
const kxParameterTypeString scaleKindType{"From Master|Chromatic|Major|Minor|Major b7|Blues"};
const kxParameterTypeString laneType{"Notes|Automation"};
const kxParameterTypeString pageType{"1-16|17-32|33-48|49-64"};
const kxParameterTypeInt firstLaneType{0, laneCount - shownRows};
const kxParameterTypeInt patternType{0, 12};

// clang-format off
const auto parameters = expandedTable(P::ParameterCount, {
    {P::Active,              "Active",                   0,    1,    "Modul Active",        &onOffType},
    {P::Latch,               "Latch",                    0,    1,    "Latch",               &onOffType},
    {P::MasterGrooveDepth,   "MasterGrooveDepth",        0,    1,    "Master Groove",       &percentType},
    {P::Groove,              "GrooveMode",               0,    0,    "Groove Mode",         &grooveType},
    {P::GrooveDepth,         "GrooveDepth",              0,    0,    "Groove",              &percentType},
    {P::HumanizeDepth,       "HumanizeDepth",            0,    0,    "Humanize Depth",      &percentType},
    {P::Pitch,               "Pitch",                    0,    0,    "Root Note",           &pitchType},
    {P::ScaleRoot,           "ScaleRoot",                0,    0,    "Scale Root",          &rootType},
    {P::ScaleType,           "ScaleType",                0,    0,    "Scale Type",          &scaleKindType},
    {P::FirstLaneActive,     "LaneActive%",              0,    1,    "Lane % Active",       &onOffType},
    {P::FirstLaneType,       "LaneType1",                0,    0,    "Lane 1 Type",         &laneType},
    {P::FirstLaneType + 1,   "LaneType2",                0,    1,    "Lane 2 Type",         &laneType},
    {P::FirstLaneType + 2,   "LaneType3",                0,    1,    "Lane 3 Type",         &laneType},
    {P::FirstLaneType + 3,   "LaneType4",                0,    1,    "Lane 4 Type",         &laneType},
    {P::FirstLaneType + 4,   "LaneType5",                0,    1,    "Lane 5 Type",         &laneType},
    {P::FirstLaneType + 5,   "LaneType6",                0,    1,    "Lane 6 Type",         &laneType},
    {P::FirstLaneType + 6,   "LaneType7",                0,    1,    "Lane 7 Type",         &laneType},
    {P::FirstLaneType + 7,   "LaneType8",                0,    1,    "Lane 8 Type",         &laneType},
    {P::Speed,               "Speed",                    0,    0.5f, "Speed",               &stepSpeedType},
    {P::FirstPattern,        "Patt%",                    0,    0,    "Patt %"},
    {P::FirstName,           "PattName%",                text, 0,    "PattName %"},
    {P::ViewStep,            "ViewStep",                 0,    0,    "Edit Steps Select",   &pageType},
    {P::ViewLane,            "ViewLane",                 0,    0,    "View Lane",           &firstLaneType},
    {P::ViewPattern,         "ViewPattern",              0,    0,    "Edit Pattern Select", &patternType},
    {P::Selectors,           "CurOutputs",               0,    0,    "Current Outputs"},
    {P::ResetView,           "RESET_NONSAVEABLE_PARAMS", 0,    0,    ""},
});
// clang-format on

// Data keys beyond the table.
enum {
    MidiImage = 56,  // these two are taken, and change nothing
    MidiPath,
    MasterGroove = 59,
    Edit,
    Targets,  // StepTargetList, which the sender keeps alive
    EditByName = fourCharCode("edit"),
    MainDisplay = fourCharCode("ele1"),
    PlayheadDisplay = fourCharCode("ele2"),
    OpenMenu = fourCharCode("menu"),
    Redraws = fourCharCode("redr"),              // rises when the main list has become stale
    FirstDeviceSelector = fourCharCode("slA1"),  // one for each of the first four lanes
    FirstSecondSelector = fourCharCode("slB1"),
};

bool isAmong(int key, int first, int count) {
    return key >= first && key < first + count;
}

class MonoStepSequencer final : public LanePlayer {
public:
    MonoStepSequencer(kxDSP* owner, kxStreamInfo* stream) : LanePlayer(owner, stream) {
        setParameterTable(parameters.data(), FirstPattern, ParameterCount);
        StepLane& first = stored_[0].lanes[0];
        first.active = 1;
        for (int step = 0; step < first.loopEnd; step += 2) first.steps[step].on = 1;
        for (int slot = 0; slot < patternSlots; ++slot) {
            patterns_[slot].set(stored_[slot]);
            names_[slot] = "Pattern " + std::to_string(slot + 1);
        }
    }

    void setParameter(int index, float value) override {
        LanePlayer::setParameter(index, value);
        if (isAmong(index, FirstLaneType, laneCount))
            patterns_[currentPattern()].lanes[index - FirstLaneType].type = stepOf(index);
        if (isAmong(index, FirstLaneActive, 2 * laneCount) || (index >= ViewStep && index <= ViewPattern)) redraw();
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        LanePlayer::process(in, out, frames, flags, offset);
        if (const int lock = editor_.pageLock; lock > 0) editor_.pageLock = lock - frames;
    }

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;

private:
    using SelectorImage = std::array<std::int32_t, 2 * laneCount>;

    StepView view() const { return {stepOf(ViewLane), shownColumns * stepOf(ViewStep)}; }
    void setPattern(int slot, const StepPattern& pattern);
    bool loadPattern(int slot, ImageView image);
    void edit(const PointerCommand& command);
    bool select(Relaxed<std::int32_t>& selector, std::optional<std::int32_t> entry);
    SelectorImage selectorImage() const;
    bool loadSelectors(ImageView image);
    TextList buildSelectorList(int lane, bool ofDevices) const;
    std::vector<DisplayElement> buildPlayheadDisplay();

    std::array<StepPattern, patternSlots> stored_;  // as they were loaded
    std::array<std::string, patternSlots> names_;
    StepEditor editor_;
    int pressedSlot_ = 0;
    const StepTargetList* targets_ = nullptr;              // else the built-in ones
    std::array<std::optional<int>, laneCount> playheads_;  // columns at the last look
    Answers answers_;
};

void MonoStepSequencer::setPattern(int slot, const StepPattern& pattern) {
    patterns_[slot].set(pattern);
    requests_.raise(ResyncLanes);
    redraw();
}

bool MonoStepSequencer::loadPattern(int slot, ImageView image) {
    StepPattern pattern = patterns_[slot].get();
    if (!pattern.read(image)) return false;
    stored_[slot].read(image);
    setPattern(slot, pattern);
    return true;
}

void MonoStepSequencer::edit(const PointerCommand& command) {
    // What a press has begun stays with its pattern, though a key may have chosen another one.
    if (command.code == PointerCommand::Press) pressedSlot_ = currentPattern();
    const bool goesOn = command.code <= PointerCommand::Press || command.code == PointerCommand::AnswerMenu;
    const int slot = goesOn ? pressedSlot_ : currentPattern();
    const StepView before = view();
    StepView after = before;
    StepPattern pattern = patterns_[slot].get();
    if (editor_.edit(command, pattern, stored_[slot], after)) setPattern(slot, pattern);
    if (after.firstLane != before.firstLane) setParameter(ViewLane, firstLaneType.valueOfStep(after.firstLane));
    if (after.firstStep == before.firstStep) return;
    setParameter(ViewStep, pageType.valueOfStep(after.firstStep / shownColumns));
    editor_.pageLock = static_cast<int>(stream_->sampleRate() / 2);
}

bool MonoStepSequencer::select(Relaxed<std::int32_t>& selector, std::optional<std::int32_t> entry) {
    if (!entry) return false;
    selector = std::clamp(*entry, 0, TextList::capacity - 1);
    requests_.raise(EndNotes);
    return true;
}

MonoStepSequencer::SelectorImage MonoStepSequencer::selectorImage() const {
    SelectorImage image;
    for (int lane = 0; lane < laneCount; ++lane) {
        image[2 * lane] = selectors_[lane].device;
        image[2 * lane + 1] = selectors_[lane].octaveOrParameter;
    }
    return image;
}

bool MonoStepSequencer::loadSelectors(ImageView image) {
    SelectorImage entries = selectorImage();
    if (image.size() > sizeof entries) return false;
    std::ranges::copy(image, std::as_writable_bytes(std::span(entries)).begin());
    for (std::int32_t& entry : entries) entry = std::clamp(entry, 0, TextList::capacity - 1);
    for (int lane = 0; lane < laneCount; ++lane) selectors_[lane] = {entries[2 * lane], entries[2 * lane + 1]};
    return true;
}

TextList MonoStepSequencer::buildSelectorList(int lane, bool ofDevices) const {
    const StepTargetList& targets = targets_ ? *targets_ : StepTargetList::builtIn();
    const Selector& selector = selectors_[lane];
    const bool hasNotes = patterns_[currentPattern()].lanes[lane].type == StepLane::Notes;
    TextList list = ofDevices ? deviceList(targets) : hasNotes ? octaveList() : parameterList(targets, selector.device);
    list.selection = ofDevices ? selector.device : selector.octaveOrParameter;
    return list;
}

std::vector<DisplayElement> MonoStepSequencer::buildPlayheadDisplay() {
    const StepView shown = view();
    const bool runs = isRunning();
    const auto before = std::exchange(playheads_, {});
    std::vector<DisplayElement> list;
    for (int row = 0; row < shownRows && runs; ++row) {
        const int index = shown.firstLane + row;
        const SharedLane& lane = patterns_[currentPattern()].lanes[index];
        if (!lane.active || !switchedOn(FirstLaneActive + index)) continue;
        const int column = *(playheads_[index] = currentStep(index) - shown.firstStep);
        if (isAmong(column, 0, shownColumns)) list.push_back(playheadElement(lane.type, row, column));
    }
    list.resize(playheadElements);
    if (runs && playheads_ == before) list[0].left = DisplayElement::Unchanged;
    return list;
}

bool MonoStepSequencer::setData(int key, const void* bytes, int length) {
    if (isAmong(key, FirstPattern, patternSlots)) return loadPattern(key - FirstPattern, imageOf(bytes, length));
    if (isAmong(key, FirstName, patternSlots)) {
        if (const std::string name = textOf(bytes, length); name.size() <= 61) names_[key - FirstName] = name;
        return true;
    }
    if (isAmong(key, FirstDeviceSelector, shownRows))
        return select(selectors_[key - FirstDeviceSelector].device, valueOf<std::int32_t>(bytes, length));
    if (isAmong(key, FirstSecondSelector, shownRows))
        return select(selectors_[key - FirstSecondSelector].octaveOrParameter, valueOf<std::int32_t>(bytes, length));
    switch (key) {
        case Selectors: return loadSelectors(imageOf(bytes, length));
        case ResetView: return true;
        case MidiImage:
        case MidiPath: redraw(); return true;
        case MasterGroove:
            return withValue<GrooveTable>(bytes, length, [this](const GrooveTable& table) {
                std::ranges::transform(table, masterGroove_.begin(), [](float offset) {
                    return std::isnan(offset) ? 0 : std::clamp(offset, -1.0f, 1.0f);
                });
            });
        case Edit:
        case EditByName:
            if (const auto command = valueOf<PointerCommand>(bytes, length)) edit(*command);
            return true;
        case Targets:
            if (!bytes || length != sizeof(StepTargetList)) return false;
            targets_ = static_cast<const StepTargetList*>(bytes);
            return true;
        default: return LanePlayer::setData(key, bytes, length);
    }
}

const void* MonoStepSequencer::getData(int key, int& length) {
    if (isAmong(key, FirstPattern, patternSlots))
        return answers_.copy(key, patterns_[key - FirstPattern].get(), length);
    if (isAmong(key, FirstName, patternSlots)) return answerText(names_[key - FirstName].c_str(), length);
    if (isAmong(key, FirstDeviceSelector, shownRows))
        return answers_.copy(key, buildSelectorList(key - FirstDeviceSelector, true), length);
    if (isAmong(key, FirstSecondSelector, shownRows))
        return answers_.copy(key, buildSelectorList(key - FirstSecondSelector, false), length);
    switch (key) {
        case Selectors: return answers_.copy(key, selectorImage(), length);
        case ResetView: return answers_.copy<std::uint8_t>(key, 1, length);
        case DataKey::ActivityLayout: return answers_.copy(key, std::array{0, 0, 1, 1, 2}, length);
        case MainDisplay:
            return answers_.copy(key, buildDisplayList(patterns_[currentPattern()].get(), view()), length);
        case PlayheadDisplay: return answers_.copy(key, buildPlayheadDisplay(), length);
        case OpenMenu: return editor_.menu() ? answer(*editor_.menu(), length) : noAnswer(length);
        case Redraws: return answers_.copy(key, redraws_.load(std::memory_order_relaxed), length);
        default: return noAnswer(length);
    }
}

const RegisteredModule<MonoStepSequencer> registered("MonoStepSequencer", MidiModule);

}  // namespace
}  // namespace Zov::N4::stepLanes
