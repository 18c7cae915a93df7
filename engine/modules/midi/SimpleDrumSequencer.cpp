// Sixteen beats for ten drums, started and chained by the keys 60 to 75. The keys 36 to 51 play the drums themselves.
#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/drumSteps/drumModels.h"
#include "engine/patterns/groove.h"
#include "engine/patterns/phraseLists.h"
#include "framework/keyedData.h"

namespace Zov::N4::drumSteps {
namespace {

using P = DrumStepPlayer;

const kxParameterTypeString drumSyncType{"Beat|1/16|Off"};
const kxParameterTypeString chainingType{"Off|On"};

// clang-format off
const auto parameters = expandedTable(P::ParameterCount, {
    {P::Active,            "Active",                   0, 1,    "Active",            &onOffType, nullptr, 3},
    {P::Play,              "Play",                     0, 0,    "Play",              &onOffType, nullptr, 2},
    {P::Stop,              "Stop",                     0, 0,    "Stop",              &onOffType, nullptr, 2},
    {P::Latch,             "Latch",                    0, 0,    "Latch",             &onOffType, nullptr, 2},
    {P::GrooveDepth,       "GrooveDepth",              0, 0,    "Groove",            &percentType},
    {P::Speed,             "Speed",                    0, 0.5f, "Speed",             &stepSpeedType, nullptr, 2},
    {P::SyncMode,          "Sync",                     0, 0,    "Sync Mode",         &drumSyncType, nullptr, 2},
    {P::Triplets,          "Triplets",                 0, 0,    "Triplets",          &onOffType, nullptr, 2},
    {P::Dynamics,          "Dynamics",                 0, 0.5f, "Dynamics",          &percentType},
    {P::FirstSolo,         "Solo1",                    0, 0,    "Kick Solo",         &onOffType},
    {P::FirstSolo + 1,     "Solo2",                    0, 0,    "Snare Solo",        &onOffType},
    {P::FirstSolo + 2,     "Solo3",                    0, 0,    "Rim Solo",          &onOffType},
    {P::FirstSolo + 3,     "Solo4",                    0, 0,    "Clap Solo",         &onOffType},
    {P::FirstSolo + 4,     "Solo5",                    0, 0,    "Closed Hihat Solo", &onOffType},
    {P::FirstSolo + 5,     "Solo6",                    0, 0,    "Open Hihat Solo",   &onOffType},
    {P::FirstSolo + 6,     "Solo7",                    0, 0,    "Hi Tom Solo",       &onOffType},
    {P::FirstSolo + 7,     "Solo8",                    0, 0,    "Lo Tom Solo",       &onOffType},
    {P::FirstSolo + 8,     "Solo9",                    0, 0,    "Ride Solo",         &onOffType},
    {P::FirstSolo + 9,     "Solo10",                   0, 0,    "Crash Solo",        &onOffType},
    {P::FirstMute,         "Mute1",                    0, 0,    "Kick Mute",         &onOffType},
    {P::FirstMute + 1,     "Mute2",                    0, 0,    "Snare Mute",        &onOffType},
    {P::FirstMute + 2,     "Mute3",                    0, 0,    "Rim Mute",          &onOffType},
    {P::FirstMute + 3,     "Mute4",                    0, 0,    "Clap Mute",         &onOffType},
    {P::FirstMute + 4,     "Mute5",                    0, 0,    "Closed Hihat Mute", &onOffType},
    {P::FirstMute + 5,     "Mute6",                    0, 0,    "Open Hihat Mute",   &onOffType},
    {P::FirstMute + 6,     "Mute7",                    0, 0,    "Hi Tom Mute",       &onOffType},
    {P::FirstMute + 7,     "Mute8",                    0, 0,    "Lo Tom Mute",       &onOffType},
    {P::FirstMute + 8,     "Mute9",                    0, 0,    "Ride Mute",         &onOffType},
    {P::FirstMute + 9,     "Mute10",                   0, 0,    "Crash Mute",        &onOffType},
    {P::Dummy1,            "DUMMY1",                   0, 0,    " "},
    {P::Dummy2,            "DUMMY2",                   0, 0,    " "},
    {P::Chaining,          "PattChaining",             0, 1,    "Pattern Chaining",  &chainingType, nullptr, 3},
    {P::NoteOffResponse,   "NoteOffResponse",          0, 0,    "NoteOff Response ", &onOffType, nullptr, 3},
    {P::FirstPattern,      "Patt%",                    0, 0,    "Patt %"},
    {P::ResetView,         "RESET_NONSAVEABLE_PARAMS", 0, 0,    ""},
});
// clang-format on

// Data keys beyond the table.
enum {
    PressKey = 51,  // of the current pattern; without data it only forgets the held keys
    LiftKey,
    PressPlay,
    PressStop,
    Audition,  // int32 pad
    PadStates,
    FirstPadHitKey,  // only reported, one for each pad
    PatternModel = 67,
    MultiPatternModel,
    PlayState,
    StepChangedKey = fourCharCode("cech"),  // only reported
    DataChangedKey = fourCharCode("pdch"),
};

class SimpleDrumSequencer final : public DrumStepPlayer {
public:
    SimpleDrumSequencer(kxDSP* owner, kxStreamInfo* stream) : DrumStepPlayer(owner, stream) {
        setParameterTable(parameters.data(), Dummy1, ParameterCount);
        for (int index = 0; index < patternCount; ++index) patterns[index] = DrumPattern::factory(index);
    }

    void setParameter(int index, float value) override {
        const bool isButton = index == Play || index == Stop;
        DrumStepPlayer::setParameter(index, isButton && value > 0.5f ? 0 : value);
        if (index == Play && value > 0.5f) pressPlay(!isRunning() || requests_.isRaised(StopNow));
        if (index == Stop && value > 0.5f) {
            requestStop();
            notices_.raise(StopPressed);
        }
        if (index == Latch) notices_.raise(PlayStateChanged);
        if (index == Triplets) notices_.raise(SelectionChanged);
        if (index >= FirstSolo && index < Dummy1) notices_.raise(PadStatesChanged);
    }

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    void pollObserver() override;

private:
    static constexpr unsigned StopPressed = FirstOwnNotice, PadStatesChanged = FirstOwnNotice << 1,
                              ModelsWereTold = FirstOwnNotice << 2;

    static bool isPatternKey(int key) { return key >= FirstPattern && key < ResetView; }

    void pressPlay(bool start) {
        setPlayButton(true);
        requests_.raise(ForgetKeys);
        if (start) requestStart();
    }

    void notifyModels() {
        slotModel_.patternsChanged();
        slotModel_.selectionChanged();
        notices_.raise(ModelsWereTold);
    }

    void edited() {
        requestResync();
        notifyModels();
    }

    SimpleDrumSeqPatternModel patternModel_{*this, [this] { edited(); }};
    SimpleDrumSeqMultiPatternModel slotModel_{*this, [this] { edited(); }};
    float livePosition_[2] = {};  // as answered to the editing side, to the audio thread
    std::int32_t beat_ = -1;
    Answers answers_;
};

bool SimpleDrumSequencer::setData(int key, const void* bytes, int length) {
    if (isPatternKey(key)) {
        const auto pattern = DrumPattern::read(imageOf(bytes, length));
        if (!pattern) return false;
        patterns[key - FirstPattern] = *pattern;
        edited();
        return true;
    }
    switch (key) {
        case ResetView: return true;
        case PressKey:
            requests_.raise(ForgetKeys);
            if (bytes) requestStart();
            return true;
        case LiftKey:
        case SequencerKey::Release:
            if (!playButton_) requests_.raise(ReleaseKey);
            return true;
        case PressPlay:
        case SequencerKey::Play: pressPlay(true); return true;
        case PressStop:
        case SequencerKey::Stop: requestStop(); return true;
        case Audition:
            if (const auto pad = exactValueOf<std::int32_t>(bytes, length); pad >= 0 && pad < padCount)
                requestedAudition_.set(*pad);
            return true;
        case SequencerKey::PreRender:
            if (const auto drop = exactValueOf<bool>(bytes, length); drop == false) {
                blockActions();
            } else if (drop) {
                dropRequests();
                if (isRunning()) stop();
            }
            return true;
        default: return DrumStepPlayer::setData(key, bytes, length);
    }
}

const void* SimpleDrumSequencer::getData(int key, int& length) {
    if (isPatternKey(key)) return answers_.copy(key, patterns[key - FirstPattern].image(), length);
    switch (key) {
        case ResetView: return answers_.copy<std::uint8_t>(key, 1, length);
        case PadStates: {
            std::array<PadState, padCount> states;
            for (int pad = 0; pad < padCount; ++pad) states[pad] = padState(pad);
            return answers_.copy(key, states, length);
        }
        case PatternModel: length = sizeof patternModel_; return &patternModel_;
        case MultiPatternModel: length = sizeof slotModel_; return &slotModel_;
        case PlayState:
        case SequencerKey::Transport: {
            using Display = TransportDisplay;
            const auto hold = switchedOn(Latch) ? Display::Latched : playButton_ ? Display::Held : Display::NotHeld;
            return answers_.copy(key, Display{.running = isRunning(), .hold = hold}, length);
        }
        case SequencerKey::Beat:
            if (isRunning()) beat_ = static_cast<std::int32_t>(foldInto(position(), 4));
            return answer(beat_, length);
        case SequencerKey::Position: {
            if (!isRunning()) return noAnswer(length);
            const double at = position(), inPass = at < 0 ? at : foldInto(at, patterns[currentPattern()].length);
            return answer(livePosition_[RenderScope::active()] = static_cast<float>(inPass), length);
        }
        default: return noAnswer(length);
    }
}

void SimpleDrumSequencer::pollObserver() {
    if (notices_.take(SelectionChanged)) notifyModels();
    const unsigned notices = notices_.take(~SelectionChanged);
    const auto reportIf = [&](unsigned notice, int key) {
        if (notices & notice) report(kxObserver::DataChanged, key);
    };
    reportIf(PadStatesChanged, PadStates);
    reportIf(PlayStateChanged, PlayState);
    reportIf(StopPressed, PressStop);
    reportIf(StepChanged, StepChangedKey);
    reportIf(ModelsWereTold, selectionChangedKey);
    reportIf(ModelsWereTold, DataChangedKey);
    for (int pad = 0; pad < padCount; ++pad) reportIf(FirstPadHit << pad, FirstPadHitKey + pad);
    DrumStepPlayer::pollObserver();
}

const RegisteredModule<SimpleDrumSequencer> registered("SimpleDrumSequencer", MidiModule);

}  // namespace
}  // namespace Zov::N4::drumSteps
