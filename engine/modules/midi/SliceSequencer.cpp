// Plays the slices of a loop on the slice player below it, in the song's tempo: twelve variations, on keys 36 to 47.
#include <algorithm>
#include <cmath>

#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/slices/SliceEditor.h"
#include "engine/modules/midi/slices/SlicePlayback.h"
#include "engine/modules/midi/slices/sliceFiles.h"
#include "engine/modules/midi/slices/sliceParts.h"
#include "engine/patterns/patternModels.h"

namespace Zov::N4::slices {
namespace {

using P = SlicePlayback;

const kxParameterTypeString quantizeGridType{"1/32|1/16T|1/16|1/8T"};
const kxParameterTypeInt variationType{0, 11};
const kxParameterTypeInt keyShiftType{0, 127};
const kxParameterTypeString shownType{"Level|Pitch|Filter|Decay|Pan|Reverse"};
const kxParameterTypeString editGridType{"Off|1/64|1/32|1/16|1/32T|1/16T|1/8T"};
const kxParameterTypeString toolType{"Smart Tool|Mute Tool|Delete Tool|Zoom Tool"};
const kxParameterTypeString rangeType{"Trigger Loop|Transp.Loop|Play Slices"};

// clang-format off
const auto parameters = expandedTable(P::ParameterCount, {
    {P::Active,              "Active",                   0,    1,     "Modul Active",       &onOffType},
    {P::Latch,               "Latch",                    0,    0,     "Latch On/Off",       &onOffType},
    {P::Speed,               "Speed",                    0,    0.5f,  "Speed",              &phraseSpeedType},
    {P::SyncMode,            "Sync",                     0,    0,     "Sync Mode",          &syncType},
    {P::Keytrack,            "Keytrack",                 0,    1,     "Keytracking",        &percentType},
    {P::GrooveDepth,         "GrooveDepth",              0,    1,     "Groove",             &percentType},
    {P::Groove,              "GrooveMode",               0,    0,     "Groove Mode",        &grooveModeType},
    {P::QuantizeDepth,       "HQDepth",                  0,    0,     "Quantize Depth",     &percentType},
    {P::QuantizeGrid,        "HQGrid",                   0,    0.67f, "Quantize Grid",      &quantizeGridType},
    {P::Dummy1,              "DUMMY1",                   0,    0,     " "},
    {P::Dummy2,              "DUMMY2",                   0,    0,     " "},
    {P::ViewVariation,       "ViewVari",                 0,    0,     "Edit Variation",     &variationType},
    {P::ViewShift,           "ViewShift",                0,    0,     "Display Shift",      &percentType},
    {P::ViewZoom,            "ViewZoom",                 0,    0.01f, "Display Zoom",       &percentType},
    {P::ViewKey,             "ViewKey",                  0,    1,     "Keyboard Shift",     &keyShiftType},
    {P::ViewParam,           "ViewParam",                0,    0,     "Show Parameter",     &shownType},
    {P::AutoGrid,            "AutoGrid",                 0,    0.5f,  "Edit Grid",          &editGridType},
    {P::KeyFollow,           "KeyFollow",                0,    1,     "KeyFollow",          &onOffType},
    {P::PosFollow,           "PosFollow",                0,    1,     "Position Follow",    &onOffType},
    {P::EditTool,            "EditTool",                 0,    0,     "Edit Tool",          &toolType},
    {P::RandDepth,           "RandParamDepth",           0,    0.3f,  "B.E.T.U.N Depth",    &percentType},
    {P::RandReorder,         "RandParamReorder",         0,    1,     "B.E.T.U.N Reorder",  &onOffType},
    {P::RandLevel,           "RandParamLev",             0,    0,     "B.E.T.U.N Level",    &onOffType},
    {P::RandPitch,           "RandParamPit",             0,    0,     "B.E.T.U.N Pitch",    &onOffType},
    {P::RandFilter,          "RandParamFil",             0,    0,     "B.E.T.U.N Filter",   &onOffType},
    {P::RandDecay,           "RandParamDec",             0,    0,     "B.E.T.U.N Decay",    &onOffType},
    {P::RandPan,             "RandParamPan",             0,    0,     "B.E.T.U.N Pan",      &onOffType},
    {P::RandReverse,         "RandParamRev",             0,    0,     "B.E.T.U.N Reverse",  &onOffType},
    {P::Range,               "NoteRange",                0,    0,     "Note Range",         &rangeType},
    {P::FirstVariation,      "VARIATION%",               0,    0,     "Variation %"},
    {P::Tags,                "SLICE_TAGS",               0,    0,     "Slice Tags"},
    {P::FirstName,           "VARIATIONNAME%",           text, 0,     "Variation Name %"},
    {P::ImportLoop,          "IMPORT_REXFILE",           text, 0,     "Import RexFile"},
    {P::ResetView,           "RESET_NONSAVEABLE_PARAMS", 0,    0,     ""},
});
// clang-format on

// Data keys beyond the table, and one below its data slots.
enum : int {
    Restore = 0,
    ImportImage = 57,
    ImportImageToAll,
    ImportPlayersImage,  // with the tags of its loop, to all
    ImportPath,
    ImportPathToAll,
    Extras,  // NoteExtras: got with an export, set before its import
    Record,
    Play,
    Stop,
    Transport,
    StartVariation,  // float, as ViewVari reads it
    Release,
    Randomize,
    UndoRandomize,
    RedoRandomize,
    RandomizeSteps,
    Copy,
    Paste,
    Clear,
    Edit = 79,
    View,
    PlayPosition,
    PlayFraction,
    PlayedEvent,
    LoopRange = 85,
    FitZoom,
    UndoModel,
    Export,

    SelectedEvent = fourCharCode("seve"),
    SliceAdded = fourCharCode("adds"),    // float number, float position
    SliceDeleted = fourCharCode("dels"),  // int32
    SliceMoved = fourCharCode("movs"),    // float number, float position
    KeepCentre = fourCharCode("aush"),    // after a change of the zoom
    SliceFile = fourCharCode("dmf2"),     // asked of the owner: the loop's slices as a MIDI file
};

// The keys that are another name for one of all sequencers.
int commonKey(int key) {
    switch (key) {
        case ImportPlayersImage: return SequencerKey::ImportToAll;
        case Record: return SequencerKey::Record;
        case Play: return SequencerKey::Play;
        case Stop: return SequencerKey::Stop;
        case Transport: return SequencerKey::Transport;
        case Release: return SequencerKey::Release;
        default: return key;
    }
}

// The editor shows 16 units at zoom 0 and 0.8 at zoom 1.
constexpr double narrowestView = 0.8066667, leastScale = 0.050416667;

double widthAtZoom(double zoom) {
    return narrowestView / (leastScale + (1 - leastScale) * zoom * zoom);
}

double zoomForWidth(double width) {
    return std::sqrt(std::max(narrowestView / width - leastScale, 0.0) / (1 - leastScale));
}

class SliceSequencer final : public SlicePlayback {
public:
    SliceSequencer(kxDSP* owner, kxStreamInfo* stream) : SlicePlayback(owner, stream) {
        setParameterTable(parameters.data(), Dummy1, ParameterCount);
        setRecording(false);
    }

    void setParameter(int index, float value) override {
        const int editedBefore = editedPattern();
        if (index == ViewZoom) zoomBefore_ = getParameter(ViewZoom);
        SlicePlayback::setParameter(index, value);
        if (editedPattern() != editedBefore) variations_.endSeries();
        if (index == ViewVariation) selectWhileStopped(editedPattern());
        if ((index >= GrooveDepth && index <= QuantizeGrid) || index == ViewVariation || index == ViewParam)
            notices_.raise(ViewStale);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        SlicePlayback::process(in, out, frames, flags, offset);
        if (isRunning() && switchedOn(PosFollow) && !editor_.isDragging()) followPosition();
    }

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    void pollObserver() override;

private:
    static constexpr unsigned ViewToReset = ViewStale << 1;

    class SliceSequencerPatternModel final : public NewUndoableSequencerDataModel {
    public:
        explicit SliceSequencerPatternModel(SliceSequencer& part) : part_(part) {}
        bool canUndo() override { return variations().canUndo(part_.editedPattern()); }
        bool canRedo() override { return variations().canRedo(part_.editedPattern()); }
        void undo() override { variations().undo(part_.editedPattern()); }
        void redo() override { variations().redo(part_.editedPattern()); }

    private:
        PatternEdits<SlicePattern>& variations() {
            part_.enterRecorded();
            return part_.variations_;
        }
        SliceSequencer& part_;
    };

    void variationSwitched() override { variations_.endSeries(); }

    void publishView();
    void followPosition();
    void fitZoom();
    void keepCentre();

    void enterRecorded();
    void switchRecording(bool on);
    void startAlone(int slot);
    void edit(const EditCommand& command);
    bool importLoop(const std::string& path);
    bool import(const std::optional<MidiFileReader>& file, bool toAll, SliceTags* tags = nullptr);
    bool followSlice(void (SlicePattern::*follow)(int, float), const void* bytes, int length);
    Image exportPlayed();
    bool canStepRandomize(bool redo) const {
        return variations_.isInSeries(editedPattern()) && variations_.randomizeSteps(editedPattern(), redo) > 0;
    }
    std::array<std::int32_t, 3> counter() const;

    SliceEditor editor_{[this](int slot) {
        publish(slot, variations_[slot]);
        publishView();
    }};
    PatternEdits<SlicePattern>& variations_ = editor_.variations;
    SlicePattern clipboard_;
    SliceTags tags_{};
    VariationNames<patternSlots> names_;
    SliceImport import_;
    SliceSequencerPatternModel model_{*this};
    Relaxed<float> zoomBefore_ = parameters[ViewZoom].defaultValue;
    bool isFittingZoom_ = false;
};

void SliceSequencer::publishView() {
    report(kxObserver::DataChanged, SequencerKey::ViewChanged);
    report(kxObserver::DataChanged, SequencerKey::RandomizeChanged);
}

void SliceSequencer::followPosition() {
    const double shift = getParameter(ViewShift), width = widthAtZoom(getParameter(ViewZoom));
    const double inView = loopPosition() - (longestPattern - width) * shift;
    if (inView > width + 0.1)
        setParameter(ViewShift, static_cast<float>(std::min(shift + width / longestPattern, 1.0)));
    if (inView < -0.1) setParameter(ViewShift, static_cast<float>(std::max(shift - width / longestPattern, 0.0)));
}

void SliceSequencer::fitZoom() {
    isFittingZoom_ = true;  // an editor answers a new zoom with KeepCentre
    setParameter(ViewZoom,
                 static_cast<float>(std::clamp(zoomForWidth(variations_[editedPattern()].loop.end), 0.01, 1.0)));
    isFittingZoom_ = false;
}

void SliceSequencer::keepCentre() {
    if (isFittingZoom_) return;
    const double before = widthAtZoom(zoomBefore_), width = widthAtZoom(getParameter(ViewZoom));
    const double left = (longestPattern - before) * getParameter(ViewShift) + (before - width) / 2;
    const double hidden = longestPattern - width;
    setParameter(ViewShift, hidden > 1e-4 ? static_cast<float>(std::clamp(left / hidden, 0.0, 1.0)) : 0);
}

void SliceSequencer::enterRecorded() {
    for (Recorded recorded; recorded_.pop(recorded);) {
        const SliceEvent event{.position = recorded.position,
                               .slice = recorded.slice,
                               .tag = tags_[recorded.slice],
                               .level = defaultVelocity()};
        variations_.edit(recorded.slot, [&](SlicePattern& pattern) {
            if (!recorded.isErased)
                pattern.insert(event);
            else
                std::erase_if(pattern.events, [&](const SliceEvent& other) {
                    return other.position == event.position && other.slice == event.slice;
                });
        });
    }
}

void SliceSequencer::switchRecording(bool on) {
    variations_.newGesture();
    forgetEraseKey();
    if (!on && !switchedOn(Latch)) setEditorHold(false);
    setRecording(on);
    requestRelocation();  // an empty variation runs only while it records
    if (editedPattern() != currentPattern()) show(currentPattern());
}

void SliceSequencer::startAlone(int slot) {
    if (isRecording()) switchRecording(false);
    requestStartAlone(slot);
}

void SliceSequencer::edit(const EditCommand& command) {
    const int slot = editedPattern(), index = command.event;
    if (command.code == EditCommand::AuditionEvent && variations_[slot].has(index))
        requestAudition(variations_[slot].events[index].slice);
    if (command.code == EditCommand::AuditionSlice && index >= 0 && index < mostSlices) requestAudition(index);
    editor_.execute(command, {slot, editGrid(), static_cast<EventValue>(stepOf(ViewParam)), defaultVelocity()});
    if (command.code == EditCommand::Operate && index == EditCommand::DoubleLoop) fitZoom();
}

bool SliceSequencer::importLoop(const std::string& path) {
    const auto item = content::load(context() ? context()->content : nullptr, path.c_str(), true);
    Sample* const sample = item ? item->sample() : nullptr;
    const auto pattern = sample ? patternOfLoop(sample->analysis<BeatAnalysis>(), tags_) : std::nullopt;
    if (!pattern) return false;
    variations_.load(editedPattern(), *pattern);
    fitZoom();
    return true;
}

bool SliceSequencer::import(const std::optional<MidiFileReader>& file, bool toAll, SliceTags* tags) {
    if (!file) return false;
    const SlicePattern pattern = import_.read(*file, barLengthOf(*stream_), tags);
    if (pattern.events.empty()) return false;
    const int edited = editedPattern();
    for (int slot = 0; slot < patternSlots; ++slot)
        if (toAll || slot == edited) variations_.load(slot, pattern);
    fitZoom();
    return true;
}

bool SliceSequencer::followSlice(void (SlicePattern::*follow)(int, float), const void* bytes, int length) {
    return withValue<std::array<float, 2>>(bytes, length, [&](const std::array<float, 2>& change) {
        if (!(change[0] >= 0 && change[0] < mostSlices)) return false;
        for (int slot = 0; slot < patternSlots; ++slot)
            editor_.adjust(slot,
                           [&](SlicePattern& pattern) { (pattern.*follow)(static_cast<int>(change[0]), change[1]); });
        return true;
    });
}

Image SliceSequencer::exportPlayed() {
    if (const auto file = patch() ? readSequenceFile(std::as_bytes(askBytes(*patch(), SliceFile))) : std::nullopt)
        readTags(*file, tags_);
    return exportPattern(variations_[currentPattern()], tags_, stream_->tempo());
}

// Bar, beat and sixteenth.
std::array<std::int32_t, 3> SliceSequencer::counter() const {
    if (!isRunning()) return {};
    const int sixteenths = static_cast<int>(4 * playPosition()) % 64;
    return {sixteenths / 16 + 1, sixteenths / 4 % 4 + 1, sixteenths % 4 + 1};
}

bool SliceSequencer::setData(int key, const void* bytes, int length) {
    if (isAudioThreadKey(key)) return SlicePlayback::setData(key, bytes, length);
    enterRecorded();
    const ImageView image = imageOf(bytes, length);
    const int edited = editedPattern();
    if (key >= FirstVariation && key < Tags) {
        const auto pattern = SlicePattern::read(image);
        if (pattern) variations_.load(key - FirstVariation, *pattern);
        return pattern.has_value();
    }
    if (key >= FirstName && key < ImportLoop) return names_.set(key - FirstName, textOf(bytes, length));
    switch (key = commonKey(key)) {
        case Tags:
            return image.size() == sizeof tags_ &&
                   withValue<SliceTags>(bytes, length, [this](auto& tags) { tags_ = tags; });
        case ImportLoop: return importLoop(textOf(bytes, length));
        case ImportImage:
        case ImportImageToAll: return import(readSequenceFile(image), key != ImportImage);
        case SequencerKey::ImportToAll: return import(readSequenceFile(image), true, &tags_);
        case ImportPath:
        case ImportPathToAll: return import(loadSequenceFile(textOf(bytes, length)), key != ImportPath);
        case Extras: import_.extras = readNoteExtras(image); return true;

        case SequencerKey::Record: return withValue<bool>(bytes, length, [this](bool on) { switchRecording(on); });
        case SequencerKey::Pattern:
            return withValue<std::int32_t>(bytes, length, [this](int slot) { startAlone(slot); });
        case StartVariation:
            return withValue<float>(bytes, length, [this](float value) { startAlone(variationType.stepOf(value)); });

        case Edit: return withValue<EditCommand>(bytes, length, [this](const EditCommand& command) { edit(command); });
        case Restore: variations_.replace(edited, variations_.loaded(edited)); return true;
        case Copy: clipboard_ = variations_[edited]; return true;
        case Paste:
            if (clipboard_.count() > 0) variations_.replace(edited, clipboard_);
            return true;
        case Clear:
            variations_.replace(edited, {});
            if (isRunning() && edited == currentPattern()) requestStop();
            return true;
        case Randomize:
            editor_.randomize(
                edited, {getParameter(RandDepth), switchedOn(RandReorder), switchedOn(RandLevel), switchedOn(RandPitch),
                         switchedOn(RandFilter), switchedOn(RandDecay), switchedOn(RandPan), switchedOn(RandReverse)});
            return true;
        case UndoRandomize:
        case RedoRandomize:
            if (canStepRandomize(key == RedoRandomize)) variations_.stepRandomize(edited, key == RedoRandomize);
            return true;

        case SliceAdded: return followSlice(&SlicePattern::sliceAdded, bytes, length);
        case SliceMoved: return followSlice(&SlicePattern::sliceMoved, bytes, length);
        case SliceDeleted:
            return withValue<std::int32_t>(bytes, length, [this](int slice) {
                for (int slot = 0; slot < patternSlots && slice >= 0; ++slot)
                    editor_.adjust(slot, [slice](SlicePattern& pattern) { pattern.sliceDeleted(slice); });
                return slice >= 0;
            });

        case ResetView: notices_.raise(ViewToReset); return true;
        case FitZoom: fitZoom(); return true;
        case KeepCentre: keepCentre(); return true;
        case DataKey::KeyRange: return false;
        default: return SlicePlayback::setData(key, bytes, length);
    }
}

const void* SliceSequencer::getData(int key, int& length) {
    if (isAudioThreadKey(key)) return SlicePlayback::getData(key, length);
    enterRecorded();
    if (key >= FirstVariation && key < Tags)
        return answers_.copy(key, variations_[key - FirstVariation].image(), length);
    if (key >= FirstName && key < ImportLoop) return names_.get(key - FirstName, length);
    const SlicePattern& edited = variations_[editedPattern()];
    switch (key = commonKey(key)) {
        case Tags: return answer(tags_, length);
        case ResetView: return answers_.copy<std::uint8_t>(key, 1, length);  // so that a saved patch carries it
        case Extras: return answer(import_.extras = extrasOf(variations_[currentPattern()], editGrid()), length);
        case Export: return answers_.copy(key, exportPlayed(), length);
        case RandomizeSteps: return answers_.copy(key, canStepRandomize(false) + 2 * canStepRandomize(true), length);
        case View: return answers_.copy(key, viewOf(edited, static_cast<EventValue>(stepOf(ViewParam))), length);
        case LoopRange:
            return answers_.copy(key, std::array{edited.loop.start / longestPattern, edited.loop.end / longestPattern},
                                 length);
        case SelectedEvent: return answers_.copy(key, editor_.selected(), length);
        case UndoModel: length = sizeof model_; return &model_;

        case PlayPosition: return answers_.copy(key, isRunning() ? playPosition() + 8 : -1, length);
        case PlayFraction: return answers_.copy(key, playFraction(), length);
        case PlayedEvent: return answers_.copy(key, currentPattern() == editedPattern() ? lastStruck() : -1, length);
        case SequencerKey::Beat: return answers_.copy(key, counter()[1] - 1, length);
        case DataKey::ActivityLayout: return answers_.copy(key, std::array{5, 4, 1, 3, 1}, length);
        case DataKey::Activity: return answers_.copy(key, counter(), length);
        case triggerKeyCode: return answer(firstTriggerKey, length);
        default: return SlicePlayback::getData(key, length);
    }
}

void SliceSequencer::pollObserver() {
    enterRecorded();
    const unsigned notices = notices_.take(ViewStale | ViewToReset | PatternSelected | SoundingChanged);
    if (notices & ViewStale) publishView();
    if (notices & ViewToReset) {
        for (const int index : {ViewShift, EditTool, ViewKey, ViewParam})
            setParameter(index, parameters[index].defaultValue);
        fitZoom();
    }
    if (notices & SoundingChanged) report(kxObserver::DataChanged, SequencerKey::CurrentEvent);
    if (notices & PatternSelected) report(kxObserver::DataChanged, SequencerKey::Pattern);
    SlicePlayback::pollObserver();
}

const RegisteredModule<SliceSequencer> registered("SliceSequencer", MidiModule);

}  // namespace
}  // namespace Zov::N4::slices
