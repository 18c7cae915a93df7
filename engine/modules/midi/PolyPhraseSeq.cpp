// Twelve phrases with chords, started by the keys 36 to 47 and transposed by those above.
#include <algorithm>

#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/polyPhrase/PolyPhraseSeqMultiPatternModel.h"
#include "engine/modules/midi/polyPhrase/PolyPhraseSeqPatternModel.h"

namespace Zov::N4::polyPhrase {
namespace {

using P = PolyPhrasePlayer;

const kxParameterTypeString gridType{"Off|1/128T|1/128|1/64T|1/64|1/32T|1/32|1/16T|1/16|1/8T|1/8|1/4T|1/4"};
const kxParameterTypeString noteLengthType{"1/32T|1/32|1/16T|1/16|1/8T|1/8|1/4|2/4|Off"};
const kxParameterTypeString repeatModeType{"Al Equal|Decrease|Increase|Alt On|Alt Off"};
const kxParameterTypeString accentType{"Bar|2/4|1/4|1/8|2+4|OffBeat"};

// clang-format off
const auto parameters = expandedTable(P::ParameterCount, {
    {P::Active,             "Active",              0, 1,     "Modul Active",      &onOffType},
    {P::Latch,              "Latch",               0, 0,     "Latch On/Off",      &onOffType},
    {P::Speed,              "Speed",               0, 0.5f,  "Speed",             &phraseSpeedType},
    {P::SyncMode,           "Sync",                0, 0,     "Sync Mode",         &syncType},
    {P::GrooveDepth,        "GrooveDepth",         0, 1,     "Groove",            &percentType},
    {P::Groove,             "GrooveMode",          0, 0,     "Groove Mode",       &grooveModeType},
    {P::HumanizeVelo,       "HumanizeVelo",        0, 0,     "Humanize Velocity", &percentType},
    {P::HumanizeTime,       "HumanizeTime",        0, 0,     "Humanize Timing",   &percentType},
    {P::Scale,              "Scale",               0, 0,     "Scale",             &scaleType},
    {P::Dummy1,             "DUMMY1",              0, 0,     " "},
    {P::Dummy2,             "DUMMY2",              0, 0,     " "},
    {P::Grid,               "Grid",                0, 0.67f, "Edit Grid",         &gridType},
    {P::Range,              "NoteRange",           0, 0.5f,  "Note Range",        &noteRangeType},
    {P::RandDepth,          "RandDepth",           0, 0.5f,  "B.E.T.U.N.Depth",   &percentType},
    {P::RandPhrase,         "RandParamReorder",    0, 1,     "B.E.T.U.N Phrase",  &onOffType},
    {P::RandLevel,          "RandParamLev",        0, 0,     "B.E.T.U.N Level",   &onOffType},
    {P::RandFilter,         "RandParamFilter",     0, 0,     "B.E.T.U.N Cutoff",  &onOffType},
    {P::RandDecay,          "RandParamDecay",      0, 0,     "B.E.T.U.N Decay",   &onOffType},
    {P::RandPan,            "RandParamPan",        0, 0,     "B.E.T.U.N Pan",     &onOffType},
    {P::FirstPhrase,        "Phrase%",             0, 0,     "Phrase %"},
    {P::FirstName,          "PhraseName%",         0, 0,     "PhraseName %"},
    {P::FirstFillMode,      "FillMode%",           0, 0,     "Pattern % Mode",    &fillModeType},
    {P::MaxNoteLength,      "MaxNoteLength",       0, 1,     "Max Note Length",   &noteLengthType},
    {P::NoteRepeat,         "NoteRepeat",          0, 1,     "Note Repeat",       &noteLengthType},
    {P::NoteRepeatMode,     "NoteRepeatMode",      0, 0.2f,  "Note Repeat Mode",  &repeatModeType},
    {P::NoteRepeatDepth,    "NoteRepeatModeDepth", 0, 0,     "Note Repeat Depth", &percentType},
    {P::VeloOffset,         "VeloOffset",          0, 0.5f,  "Velocity",          &bipolarType},
    {P::Dynamics,           "Dynamics",            0, 0.5f,  "Dynamics",          &bipolarType},
    {P::Accentuate,         "Accentuate",          0, 0,     "Note Repeat",       &percentType},
    {P::AccentuateMode,     "AccentuateMode",      0, 0,     "Note Repeat",       &accentType},
});
// clang-format on

// Data keys beyond the table.
enum : int {
    Record = 65,
    Play,
    Stop,
    Transport,
    PlayPosition,
    PlayFraction = 75,
    SoundingNote = 78,
    PatternModel = 80,
    SlotModel,
    PlayingName,
    KeyName,
    KeyMap,
    TransposeKey,
    SizeOfPhrases,

    // With the engine's owner.
    QuantizesRecording = fourCharCode("auqu"),  // asked: one byte
    WishedPosition = fourCharCode("wish"),      // told: float, where a fill that starts the part begins
};

// The keys that are another name for one of all sequencers.
int commonKey(int key) {
    switch (key) {
        case Record: return SequencerKey::Record;
        case Play: return SequencerKey::Play;
        case Stop: return SequencerKey::Stop;
        case Transport: return SequencerKey::Transport;
        default: return key;
    }
}

using ShortName = std::array<char, 16>;

ShortName shortName(std::string_view text) {
    ShortName name{};
    text.copy(name.data(), name.size() - 1);
    return name;
}

// For each key from 48 on: its number, pitch class and octave, and 0 for no chord of its own.
constexpr auto keyMap = [] {
    std::array<std::array<std::int32_t, 4>, highestKeyPitch + 1> map{};
    for (int i = 0; i <= highestKeyPitch; ++i) map[i] = {noteOfPitch0 + i, i % 12, i / 12 + 1, 0};
    return map;
}();

// An octave of a keyboard in a row of cells, lit where a note sounds.
constexpr int keyboardCells = 52;
std::array<std::int32_t, keyboardCells> keyboardOf(const SoundingNotes& sounding) {
    constexpr int firstCells[] = {0, 5, 8, 13, 16, 24, 29, 32, 37, 40, 45, 48};
    std::array<std::int32_t, keyboardCells> cells{};
    for (int i = 0; i < sounding.count(); ++i) {
        const int first = firstCells[sounding[i].number % 12];
        std::fill_n(cells.begin() + first, first % 8 == 0 ? 4 : 2, 1);  // white keys are wider
    }
    return cells;
}

class PolyPhraseSeq final : public PolyPhrasePlayer {
public:
    PolyPhraseSeq(kxDSP* owner, kxStreamInfo* stream) : PolyPhrasePlayer(owner, stream) {
        setParameterTable(parameters.data(), Dummy1, ParameterCount);
        PolyPhrase demo;
        for (int i = 0; i < 8; ++i) demo.notes.push_back({static_cast<float>(i), 2, 3 * i, 0.7f});
        phrases_.load(0, demo);
    }

    void setParameter(int index, float value) override {
        PolyPhrasePlayer::setParameter(index, value);
        if (index == Scale) notices_.raise(ScaleChanged);
        if (index >= RandPhrase && index <= RandPan) phrases_.endSeries();
    }

    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    void pollObserver() override;

private:
    void phraseChanged(int slot);
    void switchRecording(bool on);
    int sizeOfPhrases() const;

    PatternEdits<PolyPhrase> phrases_{30, [this](int slot) { phraseChanged(slot); }};
    PolyPhraseSeqPatternModel model_{*this, phrases_};
    PolyPhraseSeqMultiPatternModel slots_{*this, phrases_};
    ShortName playingName_ = shortName("Pattern 1");
    int shownTransposition_ = 0;
};

void PolyPhraseSeq::phraseChanged(int slot) {
    played_.publish(slot, PlayedPhrase(phrases_[slot]));
    model_.contentChanged();
}

void PolyPhraseSeq::switchRecording(bool on) {
    auto* const owner = engineOwner();
    double quantum = owner && ask<bool>(*owner, QuantizesRecording).value_or(false) ? grid() : 1.0 / 64;
    while (quantum > 0.4) quantum /= 2;
    recorder_.setQuantum(quantum);
    phrases_.newGesture();
    if (on) transposition_ = 0;  // what is played has to come back as it was played
    setRecording(on);
    requestRelocation();  // what is recorded is heard without repeats
}

int PolyPhraseSeq::sizeOfPhrases() const {
    std::size_t size = 0;
    for (int slot = 0; slot < patternSlots; ++slot) size += phrases_[slot].image().size();
    return static_cast<int>(size);
}

bool PolyPhraseSeq::setData(int key, const void* bytes, int length) {
    if (isAudioThreadKey(key)) return PolyPhrasePlayer::setData(key, bytes, length);
    recorder_.enterInto(phrases_);
    if (key >= FirstPhrase && key < FirstName) {
        phrases_.load(key - FirstPhrase, PolyPhrase::read(imageOf(bytes, length)).value_or(PolyPhrase{{0, 4}}));
        return true;
    }
    if (key >= FirstName && key < FirstFillMode) return slots_.names[key - FirstName].set(bytes, length);
    switch (key = commonKey(key)) {
        case SequencerKey::Record: return withValue<bool>(bytes, length, [this](bool on) { switchRecording(on); });
        case SequencerKey::Stop: switchRecording(false); return PolyPhrasePlayer::setData(key, bytes, length);
        case SequencerKey::ImportToAll:  // here into the current phrase only
            return slots_.importMidiData(currentPattern(), bytes, length);
        case SequencerKey::Scale: takeScale(bytes, length, Scale); return true;
        default: return PolyPhrasePlayer::setData(key, bytes, length);
    }
}

const void* PolyPhraseSeq::getData(int key, int& length) {
    if (isAudioThreadKey(key)) return PolyPhrasePlayer::getData(key, length);
    recorder_.enterInto(phrases_);
    if (key >= FirstPhrase && key < FirstName) return answers_.copy(key, phrases_[key - FirstPhrase].image(), length);
    if (key >= FirstName && key < FirstFillMode) return slots_.names[key - FirstName].get(length);
    constexpr const char* keyNames[] = {"C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"};
    switch (key = commonKey(key)) {
        case PlayPosition: return answers_.copy(key, playPosition(), length);
        case PlayFraction: return answers_.copy(key, playFraction(), length);
        case SoundingNote: {
            using Pair = std::array<std::int32_t, 2>;
            return answers_.copy(key, sounding_.count() > 0 ? Pair{lastPlace_, sounding_[0].number} : Pair{-1, -1},
                                 length);
        }
        case PatternModel: length = sizeof model_; return static_cast<AbstractPatternDataModel*>(&model_);
        case SlotModel: length = sizeof slots_; return static_cast<AbstractMultiPatternModel*>(&slots_);
        case PlayingName: return answer(playingName_, length);
        case KeyName: return answers_.copy(key, shortName(keyNames[pitchClass(transposition())]), length);
        case KeyMap: return answer(keyMap, length);
        case TransposeKey: return answers_.copy<std::int32_t>(key, transposeKey_, length);
        case SizeOfPhrases: return answers_.copy(key, sizeOfPhrases(), length);
        case DataKey::ActivityLayout: return answers_.copy(key, std::array{4, 0, 1, keyboardCells, 5}, length);
        case DataKey::Activity: return answers_.copy(key, keyboardOf(sounding_), length);
        default: return PolyPhrasePlayer::getData(key, length);
    }
}

void PolyPhraseSeq::pollObserver() {
    recorder_.enterInto(phrases_);
    const unsigned notices = notices_.take(~(TransportChanged | Started));
    const bool turned = model_.followPart();
    const int semitones = transposition();
    const bool transposed = std::exchange(shownTransposition_, semitones) != semitones;
    if (turned || transposed || (notices & (ScaleChanged | unsigned{SoundingChanged}))) model_.contentChanged();
    if (transposed) report(kxObserver::DataChanged, KeyName);
    if (turned || (notices & PhraseTriggered)) {
        playingName_ = shortName(slots_.patternName(currentPattern()));
        report(kxObserver::DataChanged, PlayingName);
        slots_.selectionChanged();
    }
    if (notices & KeyPressed) tellScale({});  // each key tells the scale again
    tellScale(scaleOfStep(stepOf(Scale)));
    if (auto* const owner = engineOwner(); owner && (notices & StartedWithFill))
        tell<float>(*owner, WishedPosition, fillBegin_);
    PolyPhrasePlayer::pollObserver();
}

const RegisteredModule<PolyPhraseSeq> registered("PolyPhraseSeq", MidiModule);

}  // namespace
}  // namespace Zov::N4::polyPhrase
