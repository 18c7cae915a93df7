// Twelve phrases for one voice, started by the keys 36 to 47 and transposed by those above.
#include <algorithm>

#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/pianoRoll/PianoRollPlayer.h"
#include "engine/modules/midi/pianoRoll/phraseFiles.h"
#include "engine/patterns/PatternName.h"
#include "engine/patterns/patternModels.h"

namespace Zov::N4::pianoRoll {
namespace {

using P = PianoRollPlayer;

const kxParameterTypeString gridType{"1/32|1/16T|1/16|1/8T"};
const kxParameterTypeInt phraseType{0, 11};
const kxParameterTypeInt keyShiftType{0, 64};
const kxParameterTypeString barType{"Bar 1+2|Bar 3+4"};
const kxParameterTypeString laneType{"Velocity|Filter|Decay|Pan|Glide"};
const kxParameterTypeString toolType{"Draw Tool|Smart Tool|Mute Tool|Delete Tool"};

// clang-format off
const auto parameters = expandedTable(P::ParameterCount, {
    {P::Active,             "Active",                   0, 1,     "Modul Active",       &onOffType},
    {P::Latch,              "Latch",                    0, 0,     "Latch On/Off",       &onOffType},
    {P::Speed,              "Speed",                    0, 0.5f,  "Speed",              &phraseSpeedType},
    {P::SyncMode,           "Sync",                     0, 0,     "Sync Mode",          &syncType},
    {P::GrooveDepth,        "GrooveDepth",              0, 1,     "Groove",             &percentType},
    {P::Groove,             "GrooveMode",               0, 0,     "Groove Mode",        &grooveModeType},
    {P::HumanizeVelo,       "HumanizeVelo",             0, 0,     "Humanize Velocity",  &percentType},
    {P::HumanizeTime,       "HumanizeTime",             0, 0,     "Humanize Timing",    &percentType},
    {P::Scale,              "Scale",                    0, 0,     "Scale",              &scaleType},
    {P::Dummy1,             "DUMMY1",                   0, 0,     " "},
    {P::Dummy2,             "DUMMY2",                   0, 0,     " "},
    {P::Grid,               "Grid",                     0, 0.67f, "Edit Grid",          &gridType},
    {P::KeyFollow,          "KeyFollow",                0, 1,     "KeyFollow",          &onOffType},
    {P::PosFollow,          "PosFollow",                0, 1,     "Position Follow",    &onOffType},
    {P::ViewPhrase,         "ViewPhrase",               0, 0,     "Edit Phrase Select", &phraseType},
    {P::ViewKey,            "ViewKey",                  0, 1,     "Keyboard Shift",     &keyShiftType},
    {P::ViewBar,            "ViewBar",                  0, 0,     "Edit Bar",           &barType},
    {P::ViewPage,           "ViewPage",                 0, 0,     "View Page",          &laneType},
    {P::Range,              "NoteRange",                0, 0,     "Note Range",         &noteRangeType},
    {P::EditTool,           "EditTool",                 0, 0.34f, "Edit Tool",          &toolType},
    {P::RandDepth,          "RandDepth",                0, 0.5f,  "B.E.T.U.N.Depth",    &percentType},
    {P::RandPhrase,         "RandParamReorder",         0, 1,     "B.E.T.U.N Phrase",   &onOffType},
    {P::RandLevel,          "RandParamLev",             0, 0,     "B.E.T.U.N Level",    &onOffType},
    {P::RandFilter,         "RandParamFilter",          0, 0,     "B.E.T.U.N Cutoff",   &onOffType},
    {P::RandDecay,          "RandParamDecay",           0, 0,     "B.E.T.U.N Decay",    &onOffType},
    {P::RandPan,            "RandParamPan",             0, 0,     "B.E.T.U.N Pan",      &onOffType},
    {P::RandGlide,          "RandParamGlide",           0, 0,     "B.E.T.U.N Glide",    &onOffType},
    {P::FirstPhrase,        "Phrase%",                  0, 0,     "Phrase %"},
    {P::FirstName,          "PhraseName%",              0, 0,     "PhraseName %"},
    {P::FirstFillMode,      "FillMode1",                0, 0,     "Pattern 1 Mode",     &fillModeType},
    {P::FirstFillMode + 1,  "FillMode2",                0, 0.5f,  "Pattern 2 Mode",     &fillModeType},
    {P::FirstFillMode + 2,  "FillMode3",                0, 0,     "Pattern 3 Mode",     &fillModeType},
    {P::FirstFillMode + 3,  "FillMode4",                0, 0.5f,  "Pattern 4 Mode",     &fillModeType},
    {P::FirstFillMode + 4,  "FillMode5",                0, 0,     "Pattern 5 Mode",     &fillModeType},
    {P::FirstFillMode + 5,  "FillMode6",                0, 0,     "Pattern 6 Mode",     &fillModeType},
    {P::FirstFillMode + 6,  "FillMode7",                0, 0.5f,  "Pattern 7 Mode",     &fillModeType},
    {P::FirstFillMode + 7,  "FillMode8",                0, 0,     "Pattern 8 Mode",     &fillModeType},
    {P::FirstFillMode + 8,  "FillMode9",                0, 0.5f,  "Pattern 9 Mode",     &fillModeType},
    {P::FirstFillMode + 9,  "FillMode10",               0, 0,     "Pattern 10 Mode",    &fillModeType},
    {P::FirstFillMode + 10, "FillMode11",               0, 0.5f,  "Pattern 11 Mode",    &fillModeType},
    {P::FirstFillMode + 11, "FillMode12",               0, 0,     "Pattern 12 Mode",    &fillModeType},
    {P::ResetView,          "RESET_NONSAVEABLE_PARAMS", 0, 0,     ""},
});
// clang-format on

// Data keys beyond the table.
enum {
    ImportImage = 65,
    ImportImageToAll,
    ImportPath,
    ImportPathToAll,
    ImportImageToAllAgain = 70,
    Lanes,  // NoteExtras: got with an export, set before its import
    Record,
    Play,
    Stop,
    Transport,
    StartPhrase,  // float, as ViewPhrase reads it
    Release,
    Edit,
    View,
    PlayPosition,
    SelectedNote,
    InsertedNote = 83,
    UndoHandles,
    Export,
    PlayFraction,
    LoopEnd = 88,
    LoopStart,
    ResetPhrases,  // float: the length of the one note that each gets
    SoundingNote,
    GeneratorSteps,
    UndoModel,
};

// The keys that are another name for one of all sequencers.
int commonKey(int key) {
    switch (key) {
        case ImportImageToAll:
        case ImportImageToAllAgain: return SequencerKey::ImportToAll;
        case Record: return SequencerKey::Record;
        case Play: return SequencerKey::Play;
        case Stop: return SequencerKey::Stop;
        case Transport: return SequencerKey::Transport;
        case Release: return SequencerKey::Release;
        default: return key;
    }
}

class MonoPianoRoll final : public PianoRollPlayer {
public:
    MonoPianoRoll(kxDSP* owner, kxStreamInfo* stream) : PianoRollPlayer(owner, stream) {
        setParameterTable(parameters.data(), Dummy1, ParameterCount);
    }

    void setParameter(int index, float value) override {
        PianoRollPlayer::setParameter(index, value);
        if (index == ViewPhrase) selectWhileStopped(stepOf(ViewPhrase));
        if (index == Scale || index == ViewPhrase || index == ViewBar || index == ViewPage || index == Range)
            notices_.raise(ViewStale);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        PianoRollPlayer::process(in, out, frames, flags, offset);
        if (!isRunning() || !(isRecording() || (switchedOn(PosFollow) && !editor_.isDragging()))) return;
        const double at = loopPosition();
        if (at > 8.25 && getParameter(ViewBar) < 1) setParameter(ViewBar, 1);
        if (at < 7.75 && getParameter(ViewBar) > 0) setParameter(ViewBar, 0);
    }

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    void pollObserver() override;

private:
    static constexpr unsigned ViewToReset = ViewStale << 1;

    class MonoPianoRollPatternModel final : public NewUndoableSequencerDataModel {
    public:
        explicit MonoPianoRollPatternModel(MonoPianoRoll& part) : part_(part) {}
        bool canUndo() override { return phrases().canUndo(part_.editedSlot()); }
        bool canRedo() override { return phrases().canRedo(part_.editedSlot()); }
        void undo() override { phrases().undo(part_.editedSlot()); }
        void redo() override { phrases().redo(part_.editedSlot()); }

    private:
        PatternEdits<Phrase>& phrases() {
            part_.enterRecorded();
            return part_.phrases_;
        }
        MonoPianoRoll& part_;
    };

    void phraseTriggered() override { phrases_.endSeries(); }

    int editedSlot() const { return stepOf(ViewPhrase); }
    EditSettings editSettings() const;
    void phraseChanged(int slot);
    void publishView();
    void resetView();
    void enterRecorded();
    void switchRecording(bool on);
    void edit(const EditCommand& command);
    bool import(const std::optional<MidiFileReader>& file, bool toAll);
    bool dragLoop(void (Loop::*drag)(float), const void* bytes, int length);
    void resetPhrases(float length);

    PhraseEditor editor_{[this](int slot) { phraseChanged(slot); },
                         [this] { report(kxObserver::DataChanged, SequencerKey::CurrentEvent); }};
    PatternEdits<Phrase>& phrases_ = editor_.phrases;
    std::array<PatternName, patternSlots> names_;
    std::vector<NoteExtras> lanes_;
    MonoPianoRollPatternModel model_{*this};
};

EditSettings MonoPianoRoll::editSettings() const {
    return {.slot = editedSlot(),
            .grid = grid(),
            .lane = static_cast<Lane>(stepOf(ViewPage)),
            .firstShown = switchedOn(ViewBar) ? 8.0f : 0.0f,
            .transposition = noteRange() == NoteRange::Transpose ? transposition() : 0,
            .scale = stepOf(Scale),
            .randomize = {realValue(RandDepth) / 100, switchedOn(RandPhrase), switchedOn(RandLevel),
                          switchedOn(RandFilter), switchedOn(RandDecay), switchedOn(RandPan), switchedOn(RandGlide)}};
}

void MonoPianoRoll::phraseChanged(int slot) {
    played_.publish(slot, phrases_[slot]);
    publishView();
}

void MonoPianoRoll::publishView() {
    report(kxObserver::DataChanged, SequencerKey::ViewChanged);
    report(kxObserver::DataChanged, SequencerKey::RandomizeChanged);
}

void MonoPianoRoll::resetView() {
    for (const int index : {ViewBar, EditTool, ViewPage}) setParameter(index, parameters[index].defaultValue);
    const Phrase& phrase = phrases_[editedSlot()];
    const int lowest = phrase.notes.empty() ? 0 : std::clamp(phrase.lowest(), 0, 64);
    setParameter(ViewKey, 1 - static_cast<float>(lowest) / 64);
}

void MonoPianoRoll::enterRecorded() {
    for (Recorded recorded; recorded_.pop(recorded);) editor_.enter(recorded, grid());
}

void MonoPianoRoll::switchRecording(bool on) {
    forgetRecordingKeys();
    editor_.switchRecording(grid());
    if (on) {  // what is played has to come back as it was played
        transposition_ = 0;
        requestRelocation();
        notices_.raise(ViewStale);
    }
    setRecording(on);
    if (editedSlot() != currentPattern()) showPhrase(currentPattern());
}

void MonoPianoRoll::edit(const EditCommand& command) {
    const EditSettings settings = editSettings();
    if (command.code == EditCommand::Audition) requestAudition(std::clamp(command.a, lowestPitch, highestPitch));
    if (command.code == EditCommand::EndAudition) requestAuditionEnd();
    if (command.code == EditCommand::Clear && isRunning()) requestStop();
    if (command.code == EditCommand::Operate && command.a == EditCommand::ApplyTransposition) {
        transposition_ = 0;
        requestRelocation();  // the phrase that plays may be another one
    }
    editor_.execute(command, settings, defaultVelocity());
}

bool MonoPianoRoll::import(const std::optional<MidiFileReader>& file, bool toAll) {
    if (!file) return false;
    const Phrase phrase = importPhrase(*file, std::exchange(lanes_, {}), grid(), barLengthOf(*stream_));
    if (phrase.notes.empty()) return false;
    const int edited = editedSlot();
    for (int slot = 0; slot < patternSlots; ++slot)
        if (toAll || slot == edited) phrases_.load(slot, phrase);
    return true;
}

bool MonoPianoRoll::dragLoop(void (Loop::*drag)(float), const void* bytes, int length) {
    return withValue<float>(bytes, length, [&](float value) {
        const int slot = editedSlot();
        Phrase phrase = phrases_[slot];
        (phrase.loop.*drag)(value);
        phrases_.replace(slot, phrase);
    });
}

void MonoPianoRoll::resetPhrases(float length) {
    Phrase phrase;
    phrase.loop = loopAround(length);
    phrase.notes.push_back({.length = phrase.loop.end, .pitch = 12});
    for (int slot = 0; slot < patternSlots; ++slot) phrases_.load(slot, phrase);
}

bool MonoPianoRoll::setData(int key, const void* bytes, int length) {
    if (isAudioThreadKey(key)) return PianoRollPlayer::setData(key, bytes, length);
    enterRecorded();
    if (key >= FirstPhrase && key < FirstName) {
        const auto phrase = Phrase::read(imageOf(bytes, length));
        if (phrase) phrases_.load(key - FirstPhrase, *phrase);
        return phrase.has_value();
    }
    if (key >= FirstName && key < FirstFillMode) return names_[key - FirstName].set(bytes, length);
    switch (key = commonKey(key)) {
        case ResetView: notices_.raise(ViewToReset); return true;
        case ImportImage:
        case SequencerKey::ImportToAll: return import(readSequenceFile(imageOf(bytes, length)), key != ImportImage);
        case ImportPath:
        case ImportPathToAll: return import(loadSequenceFile(textOf(bytes, length)), key != ImportPath);
        case Lanes: lanes_ = readNoteExtras(imageOf(bytes, length)); return true;
        case SequencerKey::Record: return withValue<bool>(bytes, length, [this](bool on) { switchRecording(on); });
        case StartPhrase:
            return withValue<float>(bytes, length, [this](float value) { requestStart(phraseType.stepOf(value)); });
        case Edit: return withValue<EditCommand>(bytes, length, [this](const EditCommand& command) { edit(command); });
        case LoopEnd: return dragLoop(&Loop::dragEnd, bytes, length);
        case LoopStart: return dragLoop(&Loop::dragStart, bytes, length);
        case ResetPhrases:
            requestStop();
            withValue<float>(bytes, length, [this](float units) { resetPhrases(units); });
            publishView();
            return true;
        case SequencerKey::Scale: takeScale(bytes, length, Scale); return true;
        default: return PianoRollPlayer::setData(key, bytes, length);
    }
}

const void* MonoPianoRoll::getData(int key, int& length) {
    if (isAudioThreadKey(key)) return PianoRollPlayer::getData(key, length);
    enterRecorded();
    if (key >= FirstPhrase && key < FirstName) return answers_.copy(key, phrases_[key - FirstPhrase].image(), length);
    if (key >= FirstName && key < FirstFillMode) return names_[key - FirstName].get(length);
    const int sounding = soundingNotes().count() > 0 ? soundingNotes()[0].number : -1;
    switch (key = commonKey(key)) {
        case ResetView: return answers_.copy<std::uint8_t>(key, 1, length);  // so that a saved patch carries it
        case Lanes: return answer(lanes_ = saveLanes(phrases_[editedSlot()], grid()), length);
        case View: return answer(editor_.view(editSettings()), length);
        case PlayPosition: return answers_.copy(key, playPosition(), length);
        case PlayFraction: return answers_.copy(key, playFraction(), length);
        case SelectedNote: return answers_.copy(key, editor_.selected(), length);
        case InsertedNote:
            return editor_.lastInserted() < 0 ? noAnswer(length) : answers_.copy(key, editor_.lastInserted(), length);
        case UndoHandles: return answers_.copy(key, std::array<char, 72>{}, length);
        case Export: return answers_.copy(key, exportPhrase(phrases_[currentPattern()], stream_->tempo()), length);
        case SoundingNote: return answers_.copy(key, std::array{sounding < 0 ? -1 : lastStruck(), sounding}, length);
        case GeneratorSteps: {
            const auto has = [this](bool redo) { return phrases_.randomizeSteps(editedSlot(), redo) > 0; };
            return answers_.copy(key, has(false) + 2 * has(true), length);
        }
        case UndoModel: length = sizeof model_; return &model_;
        case DataKey::ActivityLayout: return answers_.copy(key, std::array{0, 0, 1, 1, 2}, length);
        case DataKey::Activity: return answers_.copy(key, sounding < 0 ? 0 : sounding % 12 + 1, length);
        default: return PianoRollPlayer::getData(key, length);
    }
}

void MonoPianoRoll::pollObserver() {
    enterRecorded();
    if (std::optional<Recorded> held = editor_.heldNote(); held && isRunning()) {
        held->kind = Recorded::Grew;
        const float before = std::exchange(held->note.length, recordedLength(held->note.start));
        if (held->note.length != before) editor_.enter(*held, grid());
    }
    const unsigned notices = notices_.take(ViewStale | ViewToReset | PatternSelected | SoundingChanged);
    if (notices & ViewStale) publishView();
    if (notices & ViewToReset) resetView();
    if (notices & PatternSelected) report(kxObserver::DataChanged, SequencerKey::Pattern);
    if (notices & SoundingChanged) report(kxObserver::DataChanged, SequencerKey::CurrentEvent);
    tellScale(scaleOfStep(stepOf(Scale)));
    PianoRollPlayer::pollObserver();
}

const RegisteredModule<MonoPianoRoll> registered("MonoPianoRoll", MidiModule);

}  // namespace
}  // namespace Zov::N4::pianoRoll
